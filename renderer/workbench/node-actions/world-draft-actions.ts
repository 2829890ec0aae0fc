import { renameDraftAssetSourceNodeInDocument } from '#interface-rules/canvas/draft-source-node'
import { type OutsideChange, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { asNode } from '#schema/canvas/node-data'
import { DRAFT_TARGET_KINDS, type DraftAsset } from '#schema/records/draft-asset'
import { queryClient } from '../../library/query-cache'
import { adoptStoredProjectDraftAssets, listStoredDraftAssets, updateStoredDraftAsset } from '../../library/worlds/stored-draft-assets'
import { invalidateDraftAssets } from '../../library/worlds/world-cache'
import { worldScreenOf } from '../editing/use-world-edits'
import type { CanvasEditor } from '../editor/canvas-editor'
import type { EditorState } from '../editor/editor-state'
import { createFeatureState } from '../features/feature-state'
import { perEditor } from '../features/per-editor'
import { worldAccessSlot } from '../features/workbench-slots'
import { renameInPrompts } from '../graph/mentioned-names'

export const projectDraftsOpen = createFeatureState(false)

/** Keeps the image nodes in step with the drafts that they have made. */
export const worldDraftActions = perEditor((editor) => ({
  /** Without any world, the project's own drafts are shown. */
  openDraftAssets(worldId?: string | null): void {
    const { activeWorldId } = editor.get().project
    if (!worldId && !activeWorldId) return projectDraftsOpen.set(editor, true)
    const open = () => worldAccessSlot.of(editor)?.openWorldAssets()
    if (!worldId || worldId === activeWorldId) return open()
    // Opened at once, the dialog would ask a project without a world to choose one.
    editor
      .onProjectActiveWorldChange(worldId)
      .then(() => untilWorldIsShown(editor, worldId))
      .then(open, (error) => console.error('[TovanStudio][canvas] world binding failed', error))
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

  /** One undo step with the draft's own name, which the user has just changed. */
  renameDraftSourceNodeInCurrentDocument(draft: DraftAsset, name: string): void {
    const document = editor.documentRef.current
    const renamed = renameDraftAssetSourceNodeInDocument(document, draft, name) ?? document
    const windows = renameInPrompts(editor, renamed.windows, draft.sourceNodeId)
    const step = { outside: createRenaming(draft, name), screen: worldScreenOf() }
    editor.saveDocument({ ...renamed, windows }, recordedCanvasHistoryCommit('node.rename', step))
  },
}))

function createRenaming(draft: DraftAsset, name: string): OutsideChange {
  const exchange = (from: string | null, to: string | null) => {
    renameDraft(draft, from, to).catch((error: unknown) => console.warn('[TovanStudio][canvas] A draft kept its name.', error))
    return true
  }
  return { undo: () => exchange(name, draft.label), redo: () => exchange(draft.label, name) }
}

/** Unless somebody else has named it since. */
async function renameDraft({ id, projectId, worldId }: DraftAsset, from: string | null, to: string | null): Promise<void> {
  const drafts = await listStoredDraftAssets({ projectId, worldId })
  if (!drafts.some((draft) => draft.id === id && draft.label === from)) return
  await updateStoredDraftAsset(id, { label: to })
  invalidateDraftAssets(queryClient)
}

/** The editor hears of a binding only with the next render, and whoever asked goes on to generate with its world. */
export function untilWorldIsShown(editor: CanvasEditor, worldId: string): Promise<void> {
  const isShown = ({ project, activeWorldLoading }: EditorState) => project.activeWorldId === worldId && !activeWorldLoading
  if (isShown(editor.get())) return Promise.resolve()
  return new Promise((resolve) => {
    const stop = editor.store.subscribe((state) => {
      if (!isShown(state)) return
      stop()
      resolve()
    })
  })
}
