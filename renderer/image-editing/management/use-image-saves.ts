import { asNode, type CanvasNode, type ImageGenerationData } from '#schema/canvas/node-data'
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
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { reportEditFailure } from '../edit-failure'

/** The node hears of a save only when the store has taken it. */
export function useImageSaves({ id, title, data }: CanvasNode<'image-generation'>, worldId: string | undefined) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const createDraft = useCreateDraftAssetMutation()
  const attach = useAttachGeneratedImageToWorldMutation(worldId)
  const { prompt = '', imageBlobHash: blobHash = '', imageMimeType: mimeType = null, imageSizeBytes: sizeBytes = null } = data
  const file = { blobHash, mimeType, sizeBytes }

  function patchNode(patchOf: (now: ImageGenerationData) => ImageGenerationData) {
    const node = editor.documentRef.current.windows.find((window) => window.id === id)
    const now = asNode(node, 'image-generation')?.data
    if (now && editor.isOpen()) editor.updateWindowData(id, patchOf(now))
  }

  async function saveToDraft(selection: ImageTargetSelection) {
    const { kind } = selection
    const draftWorldId = getImageDraftWorldId(kind, worldId) ?? null
    const draft = await createDraft.mutateAsync({
      ...{ ...file, prompt, projectId: editor.get().project.id, worldId: draftWorldId, targetKind: kind, sourceNodeId: id },
      label: createGeneratedImageLabel(kind, prompt, title),
      generationSource: { ...createGenerationSource(id, kind, data), draftRoute: draftWorldId ? 'world_draft' : 'project_draft' },
    })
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
    await attach.mutateAsync({
      ...{ ...target, ...file, width: data.imageWidth ?? null, height: data.imageHeight ?? null },
      label: createGeneratedImageLabel(kind, prompt, title),
      generationSource: createGenerationSource(id, kind, data),
    })
    const savedWorldAsset = { ...target, blobHash, attachedAt: new Date().toISOString() }
    patchNode((now) => ({ ...createImageTargetPatch(now, selection, worldId), savedWorldAsset }))
  }

  const report = (error: unknown) => reportEditFailure(error, t, 'image save', t('canvas.imageManagement.saveFailed'))
  return {
    savingDraft: createDraft.isPending,
    savingWorld: attach.isPending,
    saveImageToDraft: (selection: ImageTargetSelection) => void saveToDraft(selection).catch(report),
    saveImageToWorld: (selection: ImageTargetSelection) => void saveToWorld(selection).catch(report),
  }
}
