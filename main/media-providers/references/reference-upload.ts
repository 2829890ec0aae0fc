import { formatReferenceFileDetail } from '#schema/generation/error-details'
import type { ReferenceMediaKind, VideoReference } from '#schema/generation/media-requests'
import { clamp } from '#schema/record-reading'
import { FinalProviderError } from '../provider-errors'
import { MB } from '../provider-http'

/** A file moves when it gets its place in a project's or a World's folder, so its path is asked for when it is read. */
export type ReferenceContent = { data: Uint8Array } | { currentPath: () => string; blobHash?: string }
export type ReferenceUploadInput = { kind: ReferenceMediaKind; mimeType: string; fileName: string } & ReferenceContent

/** A way of giving local media an address that a provider can read. */
export interface ReferenceUploader {
  /** One address for each input, in their order. */
  uploadReferences(inputs: readonly ReferenceUploadInput[]): Promise<string[]>
}

export const MAX_REFERENCE_UPLOAD_BYTES: Record<ReferenceMediaKind, number> = { image: 30 * MB, video: 200 * MB, audio: 50 * MB }
const NO_UPLOAD_SERVICE = 'REFERENCE_UPLOAD_SERVICE_MISSING'

/** For references that only the cloud service can hand to their provider. */
export function noUploadService(what: string): Error {
  const message = `${what} can reach this provider only through the reference upload service. Set TOVAN_CLOUD_API_URL to its address. Nothing was submitted or paid.`
  return new FinalProviderError(`[${NO_UPLOAD_SERVICE}] ${message}`, { code: NO_UPLOAD_SERVICE })
}

/** Nothing was submitted or paid. The interface reads from the message which file it is. */
export function referenceTooLarge(
  { referenceName, label }: Pick<VideoReference, 'referenceName' | 'label'>,
  fileName: string,
  maxBytes: number,
): Error {
  const detail = { name: referenceName ?? label ?? fileName, limitMegabytes: maxBytes / MB }
  return new FinalProviderError(formatReferenceFileDetail(detail), { code: 'GENERATION_REFERENCE_TOO_LARGE' })
}

/** Addresses keep their places, and all the rest is uploaded in one batch. */
export async function resolveReferenceUrls(
  entries: readonly (string | ReferenceUploadInput)[],
  uploader: ReferenceUploader,
): Promise<string[]> {
  const inputs = entries.filter((entry) => typeof entry !== 'string')
  const urls = inputs.length > 0 ? await uploader.uploadReferences(inputs) : []
  if (urls.length !== inputs.length) throw new FinalProviderError('Platform TOS upload returned an unexpected reference count.')
  if (urls.includes('')) throw new FinalProviderError('Platform TOS upload did not return a reference URL.')
  let next = 0
  return entries.map((entry) => (typeof entry === 'string' ? entry : urls[next++]!))
}

/** So many that about 12 MB are under way. */
export function referenceUploadConcurrency(fileSizes: readonly number[]): number {
  if (fileSizes.length === 0 || !fileSizes.every((size) => Number.isFinite(size) && size > 0)) return 4
  const average = fileSizes.reduce((sum, size) => sum + size) / fileSizes.length
  return clamp(Math.floor((12 * MB) / average), 4, 12)
}
