import { downloadBlob } from '../asset-files/download-media'
import { pickBrowserFile } from '../asset-files/pick-files'

export function downloadBrowserJson(fileName: string, value: unknown): void {
  downloadBlob(fileName, new Blob([`${JSON.stringify(value, null, 2)}\n`], { type: 'application/json' }))
}

/** What is in a file of the user's choice; undefined when there is none. */
export async function pickBrowserJson(extension: string): Promise<unknown> {
  const file = await pickBrowserFile([extension, 'json'])
  return file ? JSON.parse(await file.text()) : undefined
}
