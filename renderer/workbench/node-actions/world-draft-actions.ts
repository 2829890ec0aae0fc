import { renameDraftAssetSourceNodeInDocument } from '#schema/canvas/draft-source-node'
import { asNode } from '#schema/canvas/node-data'
import { DRAFT_TARGET_KINDS, type DraftAsset } from '#schema/records/draft-asset'
import { adoptStoredProjectDraftAssets } from '../../library/worlds/stored-draft-assets'
import { perEditor } from '../features/per-editor'
import { worldAccessSlot } from '../features/workbench-slots'

/** Keeps the image nodes in step with the drafts that they have made. */
export const worldDraftActions = perEditor((editor) => ({
  openDraftAssets(worldId?: string | null): void {
    if (worldId && worldId !== editor.get().project.activeWorldId) {
      editor.onProjectActiveWorldChange(worldId).catch((error) => console.error('[TovanStudio][canvas] world binding failed', error))
    }
    worldAccessSlot.of(editor)?.openWorldAssets()
  },

  /** Rejects when either step fails. */
  async bindWorldAndAdoptProjectDrafts(worldId: string): Promise<void> {
    await editor.onProjectActiveWorldChange(worldId)
    const drafts = await adoptStoredProjectDraftAssets({ projectId: editor.get().project.id, worldId, targetKinds: DRAFT_TARGET_KINDS })
    if (!editor.isOpen()) return
    const adopted = new Set<unknown>(drafts.map(({ id }) => id))
    const document = editor.documentRef.current
    const updatedAt = new Date().toISOString()
    const windows = document.windows.map((window) => {
      const data = asNode(window, 'image-generation')?.data
      const moves = data && adopted.has(data.draftAssetId) && data.draftAssetWorldId !== worldId
      return moves ? { ...window, data: { ...data, draftAssetWorldId: worldId }, updatedAt } : window
    })
    if (windows.some((window, index) => window !== document.windows[index])) editor.saveDocument({ ...document, windows })
  },

  renameDraftSourceNodeInCurrentDocument(draft: DraftAsset, name: string): void {
    const renamed = renameDraftAssetSourceNodeInDocument(editor.documentRef.current, draft, name)
    if (renamed) editor.saveDocument(renamed)
  },
}))
