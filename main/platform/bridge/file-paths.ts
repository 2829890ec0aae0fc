import { FILE_LOOKUP } from '#bridge/page-script'
import type { AppWindow } from '../windows/app-window'
import { answer, type Handlers } from './request-handler'

const givenPaths = new WeakMap<AppWindow, Set<string>>()

/**
 * Whether the user has dropped that file on the window or chosen it there. A request that reads a file by its path asks this
 * first, since a page could name any other file of the machine as well.
 */
export function isGivenFile(window: AppWindow, filePath: string): boolean {
  return givenPaths.get(window)?.has(filePath) ?? false
}

/** Tells the page the paths of files that the user dropped on it or chose in it. */
export const filePathHandlers: Handlers<'pageScript'> = {
  readFilePath: answer(
    (fileNumber) => {
      if (!Number.isSafeInteger(fileNumber)) throw new Error('File number must be a whole number.')
      return [fileNumber as number]
    },
    async (fileNumber, { window }) => {
      const { page } = window
      const expression = `globalThis.${FILE_LOOKUP}(${fileNumber})`
      const { result } = await page.send<{ result: { objectId?: string } }>('Runtime.evaluate', { expression })
      if (!result.objectId) throw new Error('The file is not open in this page.')
      try {
        const { path } = await page.send<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId })
        if (path) givenPaths.set(window, (givenPaths.get(window) ?? new Set()).add(path))
        return path
      } finally {
        await page.send('Runtime.releaseObject', { objectId: result.objectId })
      }
    },
  ),
}
