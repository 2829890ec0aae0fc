import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { visibleImageGenerationUrl } from '#schema/canvas/visible-images'
import { imageGenerationBatchCandidates } from '#schema/generation/image-batch'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'

/** The candidates of one batch, or the other versions between two batches. */
export interface MediaHistoryGroup {
  key: string
  batchKey: string | null
  versions: LocalCanvasMediaVersion[]
}

const PAGE_SIZE = 4

export function isListedMediaVersion({ mediaKind, generationSnapshot, blobHash }: LocalCanvasMediaVersion): boolean {
  return mediaKind === 'video' || visibleImageGenerationUrl({ ...generationSnapshot, imageBlobHash: blobHash }) !== null
}

/** The node tells which version is the current one: undo changes what it shows, and leaves the store alone. */
export function markShownVersion(
  versions: readonly LocalCanvasMediaVersion[],
  shownBlobHash: string | undefined,
): LocalCanvasMediaVersion[] {
  const candidates = versions.filter(({ blobHash }) => blobHash === shownBlobHash)
  const shown = candidates.find(({ isCurrent }) => isCurrent) ?? candidates[0]
  return versions.map((version) => ({ ...version, isCurrent: version === shown }))
}

function imageHistoryBatchKey(source: JsonRecord | undefined): string | null {
  const blobHashes = candidatesOf(source)
  if (blobHashes.length < 2) return null
  const run = [source?.taskId, source?.generationRunId].find((id) => typeof id === 'string') ?? ''
  return `${run}:${blobHashes.toSorted().join('|')}`
}

/** The batch that a run has just ended with. */
export function completedImageHistoryBatch(previous: ImageGenerationData | undefined, current: ImageGenerationData | undefined) {
  if (!previous || current?.status !== 'complete' || !isGenerationRunning(previous)) return null
  return current.generationRunId && current.generationRunId === previous.generationRunId
    ? imageHistoryBatchKey(current.generationSource)
    : null
}

/** Takes the newest first. A batch stands where its newest member does. */
export function groupCanvasMediaHistory(versions: readonly LocalCanvasMediaVersion[]): MediaHistoryGroup[] {
  const groups: MediaHistoryGroup[] = []
  for (const version of versions) {
    const isGeneratedImage = version.mediaKind === 'image' && version.source === 'generated'
    const source = isGeneratedImage ? toRecord(version.generationSnapshot.generationSource) : undefined
    const candidates = candidatesOf(source)
    const batchKey = candidates.includes(version.blobHash) ? imageHistoryBatchKey(source) : null
    const group = (batchKey ? groups : groups.slice(-1)).find((known) => known.batchKey === batchKey)
    if (group) group.versions.push(version)
    else groups.push({ key: batchKey ? `batch:${batchKey}` : version.id, batchKey, versions: [version] })
    if (batchKey) group?.versions.sort((first, second) => candidates.indexOf(first.blobHash) - candidates.indexOf(second.blobHash))
  }
  return groups
}

export function canvasMediaHistoryPages(groups: readonly MediaHistoryGroup[]): MediaHistoryGroup[] {
  return groups.flatMap((group) => {
    if (group.batchKey) return [group]
    return group.versions.flatMap(({ id }, index, all) =>
      index % PAGE_SIZE === 0 ? [{ key: id, batchKey: null, versions: all.slice(index, index + PAGE_SIZE) }] : [],
    )
  })
}

const candidatesOf = (source: JsonRecord | undefined) => imageGenerationBatchCandidates(source).map(({ blobHash }) => blobHash)
