import { createRepeatsReturn } from '#schema/repeated-texts'
import type { VersionedCanvasDocument } from '#schema/records/canvas-document'
import type { PageMethods } from '../contract'
import type { Connection } from './connection'

/**
 * The methods of `window.tovan` that do more than forward a request. The browser tells a file's path only to the main
 * process, which finds the file object in `files` meanwhile.
 */
export function ownMethods(connection: Connection, files: Map<number, File>): PageMethods {
  let lastFile = 0
  const preparations = new Set<{ run: () => Promise<void> }>()

  // Answered also when nobody listens: then nothing is waiting to be saved.
  connection.subscribe('pageScript.onInstallPreparation', (requestId) => {
    const answer = (...error: string[]) =>
      // The main process may have stopped waiting; then nobody needs the answer.
      connection.request('pageScript.answerInstallPreparation', [requestId, ...error]).catch(() => {})
    Promise.all([...preparations].map(async ({ run }) => run())).then(
      () => answer(),
      (error) => answer(failureText(error)),
    )
  })

  return {
    async 'files.getPathForFile'(file) {
      const number = ++lastFile
      files.set(number, file)
      try {
        return (await connection.request('pageScript.readFilePath', [number])) as string
      } finally {
        files.delete(number)
      }
    },

    async 'localStore.getCanvasDocumentSnapshot'(projectId) {
      const id = crypto.randomUUID()
      const windows: unknown[] = []
      const returnRepeats = createRepeatsReturn()
      const stop = connection.subscribe('pageScript.onCanvasPiece', (piece) => {
        if (piece.id === id) windows.push(...returnRepeats(piece.nodes))
      })
      try {
        const stored = (await connection.request('pageScript.readCanvas', [projectId, id])) as VersionedCanvasDocument | null
        return stored && windows.length > 0 ? { ...stored, document: { ...stored.document, windows } } : stored
      } finally {
        stop()
      }
    },

    'updates.onPrepareInstall'(listener) {
      const preparation = { run: listener }
      preparations.add(preparation)
      return () => void preparations.delete(preparation)
    },
  }
}

/** Never empty, since an answer without a text says that everything is saved. */
function failureText(error: unknown): string {
  return (error instanceof Error && error.message) || String(error) || 'The page could not save its work.'
}
