import { type JsonRecord, toText } from '../record-reading'

/** Whether an image or video node shows something: a generated result or a file that somebody brought in. */
export function hasGeneratedMediaResult({ type }: { type: string }, data: JsonRecord): boolean {
  const [blobHash, url] = type === 'image-generation' ? [data.imageBlobHash, data.imageUrl] : [data.videoBlobHash, data.resultUrl]
  return toText(blobHash) !== '' || toText(url) !== ''
}
