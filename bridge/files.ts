import { pageMethod } from './method'

export const files = {
  /**
   * The path of a file that the user dropped or chose; an empty text for one made in the page, such as a pasted image.
   * It is read after the drop or paste event has ended: claim the event and read its data before the first await.
   */
  getPathForFile: pageMethod<(file: File) => Promise<string>>(),
}
