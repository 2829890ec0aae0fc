import type { ImageReference } from '#schema/generation/media-requests'
import { normalizeMimeType } from '#schema/media-types'
import type { LocalStore } from '../../store'
import type { ProviderErrorKind } from '../provider-errors'
import { isMask } from '../request-values'
import { mimeTypeFromFileName, pathReader } from './reference-media'
import { type ReferenceUploadInput, referenceTooLarge } from './reference-upload'

/** A mask is two colours and packs into next to nothing. */
export function minReferenceImageBytes(reference: ImageReference): number {
  return isMask(reference) ? 64 : 1000
}

/** The address of a reference that has one, else its stored file. */
export function prepareReferenceImage(
  reference: ImageReference,
  store: LocalStore,
  { Kind, maxBytes }: { Kind: ProviderErrorKind; maxBytes: number },
): string | ReferenceUploadInput {
  const { blobHash, url } = reference
  if (url) return url
  if (!blobHash) throw new Kind('Reference image blob hash is required.')
  const file = store.blobs.getAssetFile(blobHash)
  if (!file) throw new Kind(`Reference image ${blobHash} is not available in the local asset store.`)
  const { fileName, sizeBytes } = file
  const mimeType = normalizeMimeType(file.mimeType) ?? mimeTypeFromFileName(fileName)
  if (!mimeType?.startsWith('image/')) throw new Kind(`Reference asset ${blobHash} is not an image.`)
  if (sizeBytes > maxBytes) throw referenceTooLarge(reference, fileName, maxBytes)
  if (sizeBytes < minReferenceImageBytes(reference)) throw new Kind(`Reference image ${blobHash} was unexpectedly small.`)
  return { kind: 'image', mimeType, fileName, blobHash, currentPath: pathReader(store, file) }
}
