/*
 * Opens a canvas session on the store adapter with a view that draws nothing and allows each
 * write. The view is attached before loading, and the promise resolves only after that, so callers
 * start with a loaded session. What they add goes through the session's own saving, and `flush`
 * hands over to the session as well.
 */
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { openCanvasSession } from './canvas-session'
import { createSqliteCanvasAdapter } from './store-canvas-adapter'

/** For tests of the whole program, which load this into its page: an editor without a screen. */
export async function openTestEditor(projectId: string) {
  const currentUser = { id: 'mei', name: 'Mei', color: 'blue' }
  const adapter = createSqliteCanvasAdapter({ projectId, mode: 'solo', currentUser, storageKey: projectId })
  const session = openCanvasSession(projectId, adapter)
  session.attach({
    document: session.document,
    show: () => {},
    synchronize: (document) => document,
    normalize: (document) => document,
    readProjectName: () => 'Rainy Night',
    canWrite: () => true,
    requestWrite: () => true,
    onSaveFailed: () => {},
    onSaveRecovered: () => {},
    onClosingUnsaved: () => {},
    onReplaced: () => {},
    onCanvasReplaced: () => {},
    onStored: () => {},
  })
  await session.load()
  return {
    add(id: string) {
      // Read anew for each addition: building on an older document would drop windows that have
      // come in since.
      const { document } = session
      const windows = [...document.windows, createSampleWindow({ id })]
      session.saveDocument({ ...document, windows }, recordedCanvasHistoryCommit('node.add'))
    },
    list: () => session.document.windows.map(({ id }) => id),
    flush: () => session.flush(),
  }
}
