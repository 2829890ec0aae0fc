import { readString, toRecord } from '#schema/record-reading'
import type { CanvasMediaVersionInput } from '#schema/records/canvas-media-version'
import { imageGenerationBatchCandidates } from '#schema/generation/image-batch'

/** One version for each image that came out of the same cloud task, the chosen one last. */
export function imageBatchVersionInputs(input: CanvasMediaVersionInput): CanvasMediaVersionInput[] {
  const { mediaKind, blobHash, generationSnapshot } = input
  const candidates = mediaKind === 'image' ? imageGenerationBatchCandidates(toRecord(generationSnapshot.generationSource)) : []
  const [first] = candidates
  const chosen = candidates.find((candidate) => candidate.blobHash === blobHash)
  if (!first || !chosen) return [input]
  const task = input.generationRunId ?? input.generationTaskId ?? readString(first.generationSource, 'taskId') ?? 'batch'
  const [runId = ''] = task.split(':candidate:')
  return [...candidates.filter((candidate) => candidate !== chosen), chosen].map((candidate) => ({
    ...input,
    blobHash: candidate.blobHash,
    mimeType: candidate.mimeType,
    sizeBytes: candidate.sizeBytes,
    generationRunId: candidate === first ? runId : `${runId}:candidate:${candidate.blobHash}`,
    generationSnapshot: { ...generationSnapshot, assetFilePath: candidate.filePath, generationSource: candidate.generationSource },
  }))
}
