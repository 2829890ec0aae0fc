import { setFields } from '../../production/set-fields'
import { toList } from '../../record-reading'
import { isCompositionClipExportable, isCount } from './clip-ranges'
import { type ComposeVideoClip, type CompositionClip, getClipTrack, readCompositionClips } from './composition-clip'
import type { CompositionData } from './composition-record'
import { getCompositionExportPreset, getCompositionPresetOutputSize, type OutputSize } from './export-presets'

export interface ComposeVideoRequest {
  clips: ComposeVideoClip[]
  width?: number
  height?: number
  fps?: number
  /** Such as "8M". */
  videoBitrate?: string
  audioBitrate?: string
  fileName?: string
}

export type CompositionExportBlocker =
  | { kind: 'missing_shots'; pendingCount: number; missingShotIndexes: number[]; failedShotIndexes: number[] }
  | { kind: 'empty' }
  | { kind: 'invalid_clips'; clipIds: string[] }

/** Why no export may start. The clips are the compacted ones. */
export function getCompositionExportBlocker(
  data: CompositionData,
  clips = readCompositionClips(data.clips),
): CompositionExportBlocker | undefined {
  const { expectedShotCount, readyShotCount } = data
  const [missingShotIndexes, failedShotIndexes] = [data.missingShotIndexes, data.failedShotIndexes].map((indexes) =>
    toList(indexes).filter(isCount),
  ) as [number[], number[]]
  // A connected title or another take counts as ready, too, and doesn't make up for a shot that is still to come.
  const pendingCount = isCount(expectedShotCount)
    ? Math.max(missingShotIndexes.length, expectedShotCount - (isCount(readyShotCount) ? readyShotCount : clips.length))
    : 0
  if (pendingCount > 0 || failedShotIndexes.length > 0)
    return { kind: 'missing_shots', pendingCount, missingShotIndexes, failedShotIndexes }
  if (clips.every(({ mediaKind }) => mediaKind === 'audio')) return { kind: 'empty' }
  const clipIds = clips.filter((clip) => !isCompositionClipExportable(clip)).map(({ id }) => id)
  return clipIds.length > 0 ? { kind: 'invalid_clips', clipIds } : undefined
}

export function resolveCompositionOutputSize(
  { exportPresetId, aspectRatioId, plannedAspectRatioId }: CompositionData,
  clips: readonly CompositionClip[],
): OutputSize {
  const formats = clips.flatMap(({ sourceAspectRatioId }) => sourceAspectRatioId || [])
  const ofClips = formats.find((format) => format === plannedAspectRatioId) ?? formats[0] ?? plannedAspectRatioId
  return getCompositionPresetOutputSize(exportPresetId, aspectRatioId, ofClips)
}

export function createComposeVideoRequest(data: CompositionData, clips: readonly CompositionClip[], fileName: string): ComposeVideoRequest {
  const { fps, videoBitrate, audioBitrate } = getCompositionExportPreset(data.exportPresetId)
  return { fileName, ...resolveCompositionOutputSize(data, clips), fps, videoBitrate, audioBitrate, clips: clips.map(toComposeClip) }
}

function toComposeClip(clip: CompositionClip): ComposeVideoClip {
  const { blobHash, mediaKind, audioRole, trimStart, trimEnd, track, startOffset, x, y, volume, muted, transitionIn } = clip
  // The composer leaves an overlay without a scale at its own size, where the inspector and the preview read 1.
  const scale = clip.scale ?? (mediaKind !== 'audio' && getClipTrack(clip) > 0 ? 1 : undefined)
  return setFields({ blobHash, mediaKind, audioRole, trimStart, trimEnd, track, startOffset, x, y, scale, volume, muted, transitionIn })
}
