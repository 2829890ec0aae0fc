import { stat } from 'node:fs/promises'
import { formatReferenceFileDetail, formatReferenceImageDetail } from '#schema/generation/error-details'
import { probeCanvasExternalMedia } from '../../media'
import type { LocalStore } from '../../store'
import { CloudGenerationError } from '../api/cloud-generation-error'
import type { CloudReference } from './cloud-references'
import { MAX_REFERENCE_BYTES, MIB } from './prepare-upload'

const MIN_SIDE = 300
const MAX_SIDE = 6000
const PROBE_TIMEOUT_MS = 15_000

/** Before the task is prepared, and by the file's name. */
export async function checkReferenceFileSizes(store: Pick<LocalStore, 'blobs'>, references: readonly CloudReference[]): Promise<void> {
  for (const reference of references) {
    const file = store.blobs.getAssetFile(reference.blobHash)
    const { size = 0 } = (file && (await stat(file.filePath).catch(() => null))) || {}
    const limit = MAX_REFERENCE_BYTES[reference.mediaKind ?? 'image']
    if (size <= limit) continue
    throw new CloudGenerationError(formatReferenceFileDetail({ name: nameOf(reference, file), limitMegabytes: limit / MIB }), {
      code: 'GENERATION_REFERENCE_TOO_LARGE',
      category: 'validation',
      retryable: false,
    })
  }
}

const nameOf = (reference: CloudReference, file: { fileName: string } | null) =>
  reference.referenceName ?? reference.label ?? reference.fileName ?? file?.fileName ?? ''

/** The model would refuse the whole task for one such picture, and not say which. */
export async function validateSeedance25ReferenceImages(
  store: Pick<LocalStore, 'blobs'>,
  references: readonly CloudReference[],
  signal?: AbortSignal,
): Promise<void> {
  for (const [position, reference] of references.entries()) {
    if (reference.mediaKind !== 'image') continue
    const file = store.blobs.getAssetFile(reference.blobHash)
    const probe =
      file && (await probeCanvasExternalMedia(file.filePath, 'video', { signal, timeoutMs: PROBE_TIMEOUT_MS }).catch(() => null))
    signal?.throwIfAborted()
    const [width, height] = [probe?.width ?? 0, probe?.height ?? 0]
    if (Math.min(width, height) >= MIN_SIDE && Math.max(width, height) <= MAX_SIDE) continue
    const name = nameOf(reference, file)
    throw new CloudGenerationError(formatReferenceImageDetail({ index: position + 1, name, width, height }), {
      code: width > 0 ? 'GENERATION_REFERENCE_IMAGE_DIMENSIONS_INVALID' : 'GENERATION_REFERENCE_IMAGE_UNREADABLE',
      category: 'validation',
      retryable: false,
    })
  }
}
