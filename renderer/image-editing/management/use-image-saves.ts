/*
 * Saves a node's picture as a draft asset or attaches it to the world, then writes the outcome
 * into the node's data. Each save sends the picture as it was when the hook last rendered, while
 * the node is patched from its data at the time the save is done. World saves aimed at a known
 * entity run through editWorld, which gets the node's change as a document step; the others save
 * directly and patch the node through the editor. Failures end in one shared report, so callers
 * get no promise to wait for.
 */
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { asNode, type CanvasNode, type ImageGenerationData } from '#schema/canvas/node-data'
import { worldAssetKindToGeneratedImageTargetKind } from '#schema/records/canonical-image-role'
import { WORLD_ASSET_KINDS } from '#schema/records/world'
import {
  createGeneratedImageLabel,
  createGenerationSource,
  createImageTargetPatch,
  getImageDraftWorldId,
  type ImageTargetSelection,
  isGeneratedWorldImageTargetKind,
  isSameImageTarget,
  readImageTarget,
} from '#interface-rules/image-editing/image-management'
import { useI18n } from '../../foundation/texts/i18n'
import { useCreateDraftAssetMutation } from '../../library/worlds/world-asset-mutations'
import { useAttachGeneratedImageToWorldMutation } from '../../library/worlds/world-image-mutations'
import { editWorld } from '../../workbench/editing/world-edits'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { reportEditFailure } from '../edit-failure'

/**
 * Returns a new document and leaves the given one untouched. Windows other than the target stay
 * the same objects, and an id that matches no image node changes none of them.
 */
function patchNodeData(document: CanvasDocument, id: string, patchOf: (now: ImageGenerationData) => ImageGenerationData): CanvasDocument {
  const updatedAt = new Date().toISOString()
  const windows = document.windows.map((window) => {
    const now = window.id === id && asNode(window, 'image-generation')?.data
    return now ? { ...window, data: { ...now, ...patchOf(now) }, updatedAt } : window
  })
  return { ...document, windows }
}

/** The node hears of a save only when the store has taken it. */
export function useImageSaves({ id, title, data }: CanvasNode<'image-generation'>, worldId: string | undefined) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const createDraft = useCreateDraftAssetMutation()
  const attach = useAttachGeneratedImageToWorldMutation(worldId)
  const { prompt = '', imageBlobHash: blobHash = '', imageMimeType: mimeType = null, imageSizeBytes: sizeBytes = null } = data
  const file = { blobHash, mimeType, sizeBytes }

  // Looks the node up anew, because a save takes time. If the node has gone or the editor has
  // closed meanwhile, the stored asset stays and only the patch is skipped.
  function patchNode(patchOf: (now: ImageGenerationData) => ImageGenerationData) {
    const node = editor.documentRef.current.windows.find((window) => window.id === id)
    const now = asNode(node, 'image-generation')?.data
    if (now && editor.isOpen()) editor.updateWindowData(id, patchOf(now))
  }

  async function saveToDraft(selection: ImageTargetSelection) {
    const { kind } = selection
    // Null means the draft belongs to the project alone, which also sets the draftRoute below to
    // 'project_draft'.
    const draftWorldId = getImageDraftWorldId(kind, worldId) ?? null
    const draft = await createDraft.mutateAsync({
      ...{ ...file, prompt, projectId: editor.get().project.id, worldId: draftWorldId, targetKind: kind, sourceNodeId: id },
      label: createGeneratedImageLabel(kind, prompt, title),
      generationSource: { ...createGenerationSource(id, kind, data), draftRoute: draftWorldId ? 'world_draft' : 'project_draft' },
    })
    // The note of an earlier world save is dropped only if the target changes. For the same target
    // the spread of false adds nothing, and the note stays.
    patchNode((now) => ({
      ...createImageTargetPatch(now, selection, worldId),
      ...(!isSameImageTarget(readImageTarget(now), selection) && { savedWorldAsset: undefined }),
      draftAssetId: draft.id,
      draftAssetWorldId: draft.worldId ?? undefined,
    }))
  }

  async function saveToWorld(selection: ImageTargetSelection) {
    const { kind, entityId } = selection
    if (!isGeneratedWorldImageTargetKind(kind)) return
    const target = { kind, ...(entityId && { entityId }) }
    // Wrapped in a function so that editWorld can be handed the save instead of a request that is
    // already running.
    const save = () =>
      attach.mutateAsync({
        ...{ ...target, ...file, width: data.imageWidth ?? null, height: data.imageHeight ?? null },
        label: createGeneratedImageLabel(kind, prompt, title),
        generationSource: createGenerationSource(id, kind, data),
      })
    // Holds the hash of the picture that was sent. If the node gets another picture during the
    // save, the two hashes differ, and the dialog doesn't show the new one as saved.
    const savedWorldAsset = { ...target, blobHash, attachedAt: new Date().toISOString() }
    const tellNode = (now: ImageGenerationData) => ({ ...createImageTargetPatch(now, selection, worldId), savedWorldAsset })
    // The mapping goes from asset kind to target kind, so the way back is a search for the first
    // asset kind that maps to this target.
    const assetKind = WORLD_ASSET_KINDS.find((known) => worldAssetKindToGeneratedImageTargetKind(known) === kind)
    // Without a world, an asset kind or an entity there is no record to name for editWorld, so the
    // save runs directly.
    if (worldId && assetKind && entityId) {
      await editWorld(editor, { worldId, kind: assetKind, id: entityId }, save, {
        follow: (document) => patchNodeData(document, id, tellNode),
      })
      return
    }
    await save()
    patchNode(tellNode)
  }

  const report = (error: unknown) => reportEditFailure(error, t, 'image save', t('canvas.imageManagement.saveFailed'))
  return {
    savingDraft: createDraft.isPending,
    savingWorld: attach.isPending,
    // The promise is dropped on purpose: errors go to the report, and progress is read from the
    // two pending flags above.
    saveImageToDraft: (selection: ImageTargetSelection) => void saveToDraft(selection).catch(report),
    saveImageToWorld: (selection: ImageTargetSelection) => void saveToWorld(selection).catch(report),
  }
}
