import type { ScriptData } from '#schema/canvas/node-data'
import { localizeUserError } from '../../foundation/errors'
import { appToast } from '../../foundation/toasts'
import { perEditor } from '../../workbench/features/per-editor'
import { beginScriptAssetPreparation, endScriptAssetPreparation } from './preparation-registry'

type Preparation = (isCancelled: () => boolean) => Promise<unknown>

/** A script node's assets are prepared by one run at a time. */
export const assetPreparations = perEditor((editor) => {
  const waiting = new Map<string, Preparation>()
  const cancelled = new Set<string>()
  const setStatus = (windowId: string, assetPreparationStatus: ScriptData['assetPreparationStatus']) =>
    editor.updateWindowDataWithoutHistory(windowId, { assetPreparationStatus } satisfies ScriptData)

  /** While the node is busy, the last that asked goes next. Tells the user itself of a failure. */
  async function run(windowId: string, prepare: Preparation): Promise<void> {
    const projectId = editor.get().project.id
    if (!beginScriptAssetPreparation(projectId, windowId)) return void waiting.set(windowId, prepare)
    try {
      cancelled.delete(windowId)
      setStatus(windowId, 'processing')
      await prepare(() => cancelled.has(windowId) || !editor.isOpen())
    } catch (error) {
      console.error('Script asset preparation failed.', error)
      if (editor.isOpen()) {
        setStatus(windowId, 'failed')
        appToast.errorFrom(error, localizeUserError(error, editor.get().t, 'common.errors.requestFailed'))
      }
    } finally {
      endScriptAssetPreparation(projectId, windowId)
    }
    const next = waiting.get(windowId)
    waiting.delete(windowId)
    if (next && editor.isOpen()) await run(windowId, next)
  }

  /** Images that are queued already are the queue's to stop. */
  function cancel(windowId: string) {
    cancelled.add(windowId)
    waiting.delete(windowId)
    setStatus(windowId, 'idle')
  }

  return { run, cancel }
})
