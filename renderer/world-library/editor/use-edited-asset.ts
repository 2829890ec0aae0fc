import { type SetStateAction, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import {
  type WorldAssetForm,
  assetFormDirty,
  assetFormFromCard,
  createPendingGenerationReferenceAttachment,
  emptyAssetForm,
  findAssetCardById,
  getAssetGenerationReference,
} from '#interface-rules/world-assets/index'
import { trimEntityName } from '#schema/entity-names'
import { listTextVersions } from '#schema/worlds/earlier-texts'
import { readAssetTexts } from '#schema/worlds/image-version-texts'
import { useAssetWorkspaceForm } from '../../asset-editor'
import { useAssetEdits } from '../../workbench/editing/use-world-edits'
import type { WorldContent } from '../use-world-content'
import { forgetUnsavedEdit, keepUnsavedEdit } from './unsaved-edits'
import type { EditorNavigation, EditorSession } from './use-editor-session'

export type EditedAsset = ReturnType<typeof useEditedAsset>

/** The asset that is open in the editor: what the store holds of it, and what the user has made of that. */
export function useEditedAsset(
  content: WorldContent,
  navigation: EditorNavigation,
  initialForm: WorldAssetForm | undefined,
  undoScreen: string | undefined,
  isInScript = false,
) {
  const { bundle, groups, generationById } = content
  const { session } = navigation
  const asset = session && findAssetCardById(groups[session.kind], session.id)
  const canonicalForm = useMemo(() => (asset ? assetFormFromCard(asset) : (initialForm ?? emptyAssetForm)), [asset, initialForm])
  const { form, setForm } = useAssetWorkspaceForm(session?.key ?? null, canonicalForm, session?.unsavedForm, session?.unsavedBase)

  const imageVersions = [
    ...bundle.assetImageVersions.filter(({ entityKind, entityId }) => entityKind === asset?.kind && entityId === asset.id),
    ...(asset ? listTextVersions(asset.kind, asset.entity) : []),
  ]
  const currentVersion = imageVersions.find(({ isCurrent }) => isCurrent)
  const pendingImage = session?.pendingImage
  const storedReference = getAssetGenerationReference(asset)
  const pendingReference = createPendingGenerationReferenceAttachment(session?.pendingReference, session)
  const generationReference = session?.referenceRemoved ? null : (pendingReference ?? storedReference)
  const untouchedForm = session?.savedForm ?? canonicalForm
  const hasUnsavedChanges =
    (pendingImage !== undefined && pendingImage.blobHash !== asset?.previewBlobHash) ||
    generationReference?.blobHash !== storedReference?.blobHash ||
    (assetFormDirty(form, untouchedForm) && assetFormDirty(form, canonicalForm)) ||
    (session?.id === null && !isInScript && trimEntityName(form.name) !== '')

  const begun = useRef<Pick<EditorSession, 'key' | 'textsBeforeEditing'>>(undefined)
  useLayoutEffect(() => {
    if (!session) return
    if (!hasUnsavedChanges) begun.current = { key: session.key, textsBeforeEditing: asset ? readAssetTexts(asset.entity) : undefined }
    else if (begun.current?.key !== session.key) begun.current = session
  }, [session, asset, hasUnsavedChanges])

  const worldId = bundle.world.id
  const editAsset = useAssetEdits(worldId, undoScreen)
  const startName = initialForm?.name
  useEffect(() => {
    if (!session) return
    const { textsBeforeEditing } = begun.current ?? {}
    const edit = { ...session, unsavedForm: form, unsavedBase: canonicalForm, textsBeforeEditing }
    if (hasUnsavedChanges) keepUnsavedEdit({ worldId, startName, session: edit })
    else forgetUnsavedEdit(session.key)
  }, [worldId, startName, session, form, canonicalForm, hasUnsavedChanges])

  return {
    ...content,
    ...navigation,
    worldId,
    asset,
    editAsset,
    generation: asset ? generationById[asset.id] : undefined,
    form,
    untouchedForm,
    setForm: (next: SetStateAction<WorldAssetForm>) => {
      if (navigation.isStillOpen()) setForm(next)
    },
    imageVersions,
    currentVersion,
    generationReference,
    uploadedImage:
      Boolean(pendingImage) || asset?.dragData.generationSource.source === 'local_import' || currentVersion?.source === 'uploaded',
    hasUnsavedChanges,
    getTextsBeforeEditing: () => begun.current?.textsBeforeEditing,
  }
}
