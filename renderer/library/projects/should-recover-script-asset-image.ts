import { type JsonRecord, toText } from '#schema/record-reading'

/**
 * Whether the image of a script's asset must be fetched again after the canvas was opened: it was made but never reached the
 * world, or the cloud is still making it.
 */
export function shouldRecoverScriptAssetImage(image: JsonRecord, canonicalBlobHash: string | null | undefined): boolean {
  if (toText(canonicalBlobHash)) return false
  if (toText(image.imageBlobHash)) return true
  const isRunning = image.status === 'queued' || image.status === 'generating'
  return isRunning && image.generationMode === 'cloud' && toText(image.generationTaskId) !== ''
}
