import { FILE_LOOKUP } from '#bridge/page-script'
import { answer, type Handlers } from './request-handler'

/** Tells the page the paths of files that the user dropped on it or chose in it. */
export const filePathHandlers: Handlers<'pageScript'> = {
  readFilePath: answer(
    (fileNumber) => {
      if (!Number.isSafeInteger(fileNumber)) throw new Error('File number must be a whole number.')
      return [fileNumber as number]
    },
    async (fileNumber, { window: { page } }) => {
      const expression = `globalThis.${FILE_LOOKUP}(${fileNumber})`
      const { result } = await page.send<{ result: { objectId?: string } }>('Runtime.evaluate', { expression })
      if (!result.objectId) throw new Error('The file is not open in this page.')
      try {
        return (await page.send<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId })).path
      } finally {
        await page.send('Runtime.releaseObject', { objectId: result.objectId })
      }
    },
  ),
}
