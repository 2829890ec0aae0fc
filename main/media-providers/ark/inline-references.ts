import { readFile } from 'node:fs/promises'
import { noUploadService, type ReferenceUploader } from '../references/reference-upload'

/** Ark reads the format from the type's second half. */
const ARK_TYPES: Readonly<Record<string, string>> = { 'audio/mpeg': 'audio/mp3', 'audio/x-wav': 'audio/wav', 'audio/wave': 'audio/wav' }

/** Ark takes images and sound inside the request, but no videos. */
export const inlineReferences: ReferenceUploader = {
  async uploadReferences(inputs) {
    if (inputs.some(({ kind }) => kind === 'video')) throw noUploadService('A local reference video')
    return Promise.all(
      inputs.map(async (input) => {
        const data = 'data' in input ? Buffer.from(input.data) : await readFile(input.currentPath())
        return `data:${ARK_TYPES[input.mimeType] ?? input.mimeType};base64,${data.toString('base64')}`
      }),
    )
  },
}
