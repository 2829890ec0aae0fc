import { stat } from 'node:fs/promises'
import type { ReferenceMediaKind } from '#schema/generation/media-requests'
import { extensionFromMimeType, normalizeMimeType } from '#schema/media-types'
import { probeVideoFrameMetadata, withCurrentAssetFile } from '../../media'
import { mimeTypeFromFileName } from '../../media-providers'
import type { LocalStore } from '../../store'
import { CloudGenerationError } from '../api/cloud-generation-error'
import type { UploadItem } from '../api/task-asset-upload'

export const MIB = 1024 * 1024
export const MAX_REFERENCE_BYTES: Record<ReferenceMediaKind, number> = { image: 10 * MIB, video: 512 * MIB, audio: 20 * MIB }

/** Checks that the stored file is what the service takes as that kind, and measures it. */
export function prepareUpload(
  store: Pick<LocalStore, 'blobs'>,
  blobHash: string,
  kind: ReferenceMediaKind,
): Promise<Omit<UploadItem, 'originJson'>> {
  return withCurrentAssetFile(store, blobHash, async ({ filePath, fileName, mimeType }) => {
    const contentType = normalizeMimeType(mimeType) ?? mimeTypeFromFileName(fileName)
    if (!contentType?.startsWith(`${kind}/`)) throw new CloudGenerationError(`Reference asset ${blobHash} is not valid ${kind} media.`)
    const [sizeBytes, limit] = [(await stat(filePath)).size, MAX_REFERENCE_BYTES[kind]]
    if (sizeBytes > limit) throw new CloudGenerationError(`Reference ${kind} ${blobHash} is larger than ${limit} bytes.`)
    if (sizeBytes === 0) throw new CloudGenerationError(`Reference asset ${blobHash} is empty.`)
    const durationSeconds = kind === 'video' ? ((await probeVideoFrameMetadata(filePath)).durationSeconds ?? undefined) : undefined
    const currentPath = () => store.blobs.getAssetFile(blobHash)?.filePath ?? filePath
    return { fileName, contentType, kind, sizeBytes, sourceBlobHash: blobHash, durationSeconds, currentPath }
  })
}

/** Only ASCII survives, so a Chinese label gives way to the position. */
export function createReferenceUploadFileName(
  label: string,
  position: number,
  { kind, contentType }: Pick<UploadItem, 'kind' | 'contentType'>,
) {
  const extension = mediaExtension(contentType, kind)
  const plain = label.split(/[?#]/)[0]!.replace(/[^\w.-]+/g, '-')
  const name = plain.replace(/^-+|-+$/g, '') || `reference-${position}`
  return name.toLowerCase().endsWith(extension) ? name : name + extension
}

export function mediaExtension(mimeType: string | null, kind: ReferenceMediaKind): string {
  const extension = extensionFromMimeType(mimeType)
  return extension === '.bin' ? { image: '.jpg', video: '.mp4', audio: '.mp3' }[kind] : extension
}
