import { useQueryClient } from '@tanstack/react-query'
import { trimEntityName } from '#schema/entity-names'
import type { WorldAssetSelection } from '#schema/records/new-world-records'
import type { WorldBundle } from '#schema/records/world'
import {
  type AssetCard,
  assetFormFromCard,
  buildAssetGroups,
  findAssetCardById,
  findDuplicateWorldAsset,
  getAssetGenerationReference,
} from '#interface-rules/world-assets/index'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { getStoredWorld } from '../../library/worlds/stored-worlds'
import {
  useMaterializeGeneratedWorldAssetMutation,
  useRemoveWorldAssetGenerationReferenceMutation,
} from '../../library/worlds/world-asset-mutations'
import { showWorldBundle } from '../../library/worlds/world-cache'
import { useBindWorldAssetGenerationReferenceMutation } from '../../library/worlds/world-image-mutations'
import { createSaveInput } from './asset-submission'
import type { EditedAsset } from './use-edited-asset'
import type { EditorSession } from './use-editor-session'

/** Answers the saved card, or null when the form can't be saved. What was written before a failure stays. */
export type SaveAsset = () => Promise<AssetCard | null>

export function useAssetSaving(
  edited: EditedAsset,
  waitForVoice: () => Promise<void>,
  onAssetSaved: ((asset: AssetCard) => void) | undefined,
): SaveAsset {
  const { t } = useI18n()
  const cache = useQueryClient()
  const { worldId, session, form, updateSession } = edited
  const materialize = useMaterializeGeneratedWorldAssetMutation()
  const bindReference = useBindWorldAssetGenerationReferenceMutation(worldId)
  const removeReference = useRemoveWorldAssetGenerationReferenceMutation(worldId)

  return async () => {
    if (!session || !trimEntityName(form.name)) return null
    if (!isNameAcceptable(edited, form.name)) {
      updateSession({ nameError: true })
      appToast.warning(t('common.validation.duplicateName'))
      return null
    }
    await waitForVoice()
    return session.id === null ? save(session) : edited.editAsset({ kind: session.kind, id: session.id }, () => save(session))
  }

  async function save(session: EditorSession): Promise<AssetCard> {
    const { entityId, world } = await materialize.mutateAsync({
      ...createSaveInput(edited, session),
      textsBeforeEditing: edited.getTextsBeforeEditing(),
    })
    const target = { kind: session.kind, entityId }
    updateSession({ id: entityId })
    const stored = requireCard(world, target)
    if (session.id === null) onAssetSaved?.(stored)
    if (session.pendingReference) await bindReference.mutateAsync({ ...target, asset: session.pendingReference })
    else if (session.referenceRemoved && getAssetGenerationReference(stored)) await removeReference.mutateAsync(target)

    const fresh = await getStoredWorld(worldId)
    if (!fresh) throw new Error('Saved World was not found.')
    showWorldBundle(cache, fresh)
    const saved = requireCard(fresh, target)
    const savedForm = assetFormFromCard(saved)
    edited.setForm(savedForm)
    updateSession({ savedForm, pendingImage: undefined, pendingReference: undefined, referenceRemoved: false })
    onAssetSaved?.(saved)
    return saved
  }
}

export function isNameAcceptable({ groups, session }: Pick<EditedAsset, 'groups' | 'session'>, typed: string): boolean {
  const name = trimEntityName(typed)
  return name !== '' && !findDuplicateWorldAsset(groups, name, session?.id ?? undefined)
}

export function findCard(bundle: WorldBundle, { kind, entityId }: WorldAssetSelection): AssetCard | null {
  return findAssetCardById(buildAssetGroups(bundle)[kind], entityId)
}

function requireCard(bundle: WorldBundle, target: WorldAssetSelection): AssetCard {
  const card = findCard(bundle, target)
  if (!card) throw new Error('Saved World asset was not found.')
  return card
}
