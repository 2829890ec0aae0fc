import type { PageMethods } from '../contract'
import type { Connection } from './connection'

/**
 * The methods of `window.tovan` that do more than forward a request. The browser tells a file's path only to the main
 * process, which finds the file object in `files` meanwhile.
 */
export function ownMethods(connection: Connection, files: Map<number, File>): PageMethods {
  let lastFile = 0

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

    'updates.onPrepareInstall'(listener) {
      const save = async (requestId: string) => {
        const answer: string[] = []
        try {
          await listener()
        } catch (error) {
          answer.push(failureText(error))
        }
        // The main process may have stopped waiting; then nobody needs the answer.
        await connection.request('pageScript.answerInstallPreparation', [requestId, ...answer]).catch(() => {})
      }
      return connection.subscribe('pageScript.onInstallPreparation', (requestId) => void save(requestId))
    },
  }
}

/** Never empty, since an answer without a text says that everything is saved. */
function failureText(error: unknown): string {
  return (error instanceof Error && error.message) || String(error) || 'The page could not save its work.'
}
