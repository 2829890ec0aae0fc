/*
 * Tells the user about work that another device has replaced and offers to bring it back. The hook
 * registers the editor, reads the replaced work once the project is ready and again when its shots
 * change, and passes each piece to `tellOverwrittenWork`. Undo looks up the editor at the moment
 * of the press, so it acts on the document that is open then. Prompts of shots and data of nodes
 * take separate ways back.
 */
import { useEffect, useEffectEvent } from 'react'
import { indexWindows } from '#schema/canvas/canvas-index'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { findReplacedWork, type OverwrittenWork } from '#schema/canvas/replaced-work/index'
import { listExchangedWork, returnReplacedWork } from '#interface-rules/canvas/work-replacements'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { appToast } from '../foundation/toasts'
import { localStore } from '../library/local-store'
import { type ReplacedWork, tellReplacedWork } from '../library/replaced-work/tell-replaced-work'
import { readScriptData } from '../script-workflows/assets/prepare-assets'
import { scriptPromptActions } from '../script-workflows/prompts/prompt-actions'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'

/** By project. A notice outlives the editor that it came to, whose document stands still once its project is left. */
const openEditors = new Map<string, CanvasEditor>()

/** The user hears which work on the canvas another computer has replaced, be it while the project was closed. */
export function useOverwrittenWorkNotice(editor: CanvasEditor, projectId: string, isReady: boolean): void {
  // An effect event sees the latest editor and project without being a dependency of the effect.
  // Without a local store there is nothing to tell.
  const read = useEffectEvent(async () => {
    for (const work of (await localStore()?.takeOverwrittenWork(projectId)) ?? []) tellOverwrittenWork(editor, 'device', work)
  })
  useEffect(() => {
    // Reading earlier could lose notices, since `tellOverwrittenWork` silently passes over work
    // whose node it doesn't find.
    if (!isReady) return undefined
    openEditors.set(projectId, editor)
    const start = () => void read().catch((error: unknown) => console.error('[TovanStudio][canvas] reading replaced work failed', error))
    // Catches up on what was replaced before the listener below exists.
    start()
    // What comes from another device changes the project's shots, too.
    const stop = localStore()?.onDidChange(({ scope, projectIds }) => {
      if (scope === 'shots' && projectIds?.includes(projectId)) start()
    })
    return () => {
      stop?.()
      // The same project may already have been registered by another editor, whose entry must not
      // be removed by the cleanup of this one.
      if (openEditors.get(projectId) === editor) openEditors.delete(projectId)
    }
  }, [editor, projectId, isReady])
}

export function tellOverwrittenWork(editor: CanvasEditor, by: ReplacedWork['by'], { windowId, shotId }: OverwrittenWork): void {
  const { t, project } = editor.get()
  const node = indexWindows(editor.documentRef.current.windows).get(windowId)
  const shot = shotId && readScriptData(editor, windowId)?.script?.shots.find(({ id }) => id === shotId)
  // A node deleted in the meantime has nothing to restore, and neither has a shot that is gone
  // from its script. Work without a `shotId` needs just the node.
  if (!node || (shotId && !shot)) return
  tellReplacedWork(t, {
    by,
    names: [shot ? interpolateMessage(t('replacedWork.clipPrompt'), { title: node.title, clip: shot.index }) : node.title],
    bringBack() {
      // Looked up on the press, not when the notice appears. If the project isn't open now, the
      // editor that got the notice serves instead.
      const shown = openEditors.get(project.id) ?? editor
      return shotId ? scriptPromptActions(shown).undoShotPromptById(windowId, shotId) : bringBack(shown, windowId)
    },
  })
}

/**
 * Puts back the data of one node, or leaves the document as it is when `returnReplacedWork` gives
 * none. In that case the user is told so only if the node still carries a record of replaced work.
 */
function bringBack(editor: CanvasEditor, windowId: string): void {
  const before = editor.documentRef.current
  const document = returnReplacedWork(before, windowId)
  if (!document) {
    const node = indexWindows(before.windows).get(windowId)
    // After an undo it is back already.
    if (node && findReplacedWork(node.type, node.data)) appToast.info(editor.get().t('replacedWork.changedSince'))
    return
  }
  editor.saveDocument(document, recordedCanvasHistoryCommit('node.data'))
  // Compares the document from before the saving with the new one, which is why `before` is read
  // at the start.
  editor.revealWindows(listExchangedWork(before, document))
}
