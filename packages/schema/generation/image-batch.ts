import { createTovanAssetUrl } from '../blob-hash'
import { isRecord, type JsonRecord, toList } from '../record-reading'
import type { GeneratedImageAsset } from './results'

/** One of the images that a single cloud task has made. */
export interface ImageBatchCandidate {
  blobHash: string
  kind: 'image'
  mimeType: string | null
  sizeBytes: number
  fileName: string
  filePath: string
  createdAt: string
  provider: 'cloud'
  model: string
  prompt: string
  imageUrl: string
  generationSource: JsonRecord
}

/** The cloud model that makes several images in one run. */
export const IMAGE_BATCH_MODEL_ID = 'image-model-youchuan-8-2'

const MAX_CANDIDATES = 4
const TEXT_FIELDS = ['blobHash', 'filePath', 'fileName', 'createdAt', 'model', 'prompt'] as const

/** The first image of a task, which lists all of them when there are several. */
export function withImageGenerationBatch(images: readonly GeneratedImageAsset[]): GeneratedImageAsset {
  const [first] = images
  if (!first) throw new Error('Generated image batch is empty.')
  if (images.length === 1) return first
  const imageBatchCandidates = images.map(({ blobHash, kind, mimeType, sizeBytes, fileName, filePath, createdAt, ...image }) => {
    const { provider, model, prompt } = image
    const generationSource = withoutImageBatch(image.generationSource)
    return { blobHash, kind, mimeType, sizeBytes, fileName, filePath, createdAt, provider, model, prompt, generationSource }
  })
  return { ...first, generationSource: { ...first.generationSource, imageBatchCandidates } }
}

export function withoutImageBatch({ imageBatchCandidates: _candidates, ...generationSource }: JsonRecord): JsonRecord {
  return generationSource
}

/** All images of the task, which the generation source of the one that was chosen lists. */
export function imageGenerationBatchCandidates(generationSource: JsonRecord | null | undefined): ImageBatchCandidate[] {
  const imageBatchCandidates = toList(generationSource?.imageBatchCandidates)
  if (imageBatchCandidates.length > MAX_CANDIDATES) return []
  return imageBatchCandidates.filter(isCandidate).map((candidate) => ({
    blobHash: candidate.blobHash,
    kind: 'image',
    mimeType: typeof candidate.mimeType === 'string' ? candidate.mimeType : null,
    sizeBytes: candidate.sizeBytes,
    fileName: candidate.fileName,
    filePath: candidate.filePath,
    createdAt: candidate.createdAt,
    provider: 'cloud',
    model: candidate.model,
    prompt: candidate.prompt,
    imageUrl: createTovanAssetUrl(candidate.blobHash),
    generationSource: { ...candidate.generationSource, imageBatchCandidates },
  }))
}

type StoredCandidate = Record<(typeof TEXT_FIELDS)[number], string> & {
  mimeType?: unknown
  sizeBytes: number
  generationSource: JsonRecord
}

function isCandidate(value: unknown): value is StoredCandidate {
  return (
    isRecord(value) &&
    value.provider === 'cloud' &&
    TEXT_FIELDS.every((field) => typeof value[field] === 'string') &&
    String(value.blobHash).startsWith('sha256:') &&
    typeof value.sizeBytes === 'number' &&
    isRecord(value.generationSource)
  )
}
