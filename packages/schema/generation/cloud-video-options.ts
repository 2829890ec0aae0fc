import type { AudioGenerationMode, CloudVideoModel } from './cloud-account'
import type { ReferenceMediaKind } from './media-requests'
import { CLOUD_VIDEO_SUPER_RESOLUTIONS, cloudVideoSuperBaseResolution, isCloudVideoSuperResolution } from './super-resolution'
import { isVideoUpscaleModel } from './upscale-models'
import { DEFAULT_KIE_VIDEO_DURATION_SECONDS, MIN_VIDEO_DURATION_SECONDS, wholeSecondsBetween } from './video-models'

// A stored choice is always read in one order: the model first, then resolution and duration against that model.

type Model = CloudVideoModel | null | undefined
interface Reference {
  /** An image when absent. */
  mediaKind?: ReferenceMediaKind | undefined
}

export type ReferenceCounts = Record<ReferenceMediaKind, number>
export type ReferenceLimitViolation = 'assets' | 'images' | 'videos' | 'audios'

export function selectableCloudVideoModels(models: readonly CloudVideoModel[] = []): CloudVideoModel[] {
  return models.filter(({ id, available }) => available && !isVideoUpscaleModel(id))
}

/** A pinned model stays even when it can't make the duration. */
export function resolveCloudVideoModel(
  models: readonly CloudVideoModel[] | undefined,
  pinnedId?: string | null,
  durationSeconds?: number,
): CloudVideoModel | null {
  const selectable = selectableCloudVideoModels(models)
  const wanted = selectable.find((model) =>
    pinnedId ? model.id === pinnedId : durationSeconds === undefined || cloudVideoSupportsDuration(model, durationSeconds),
  )
  return wanted ?? selectable[0] ?? null
}

/** Those that the model renders itself. */
export function cloudVideoResolutions(model: Model): string[] {
  const { supportedResolutions = [], defaultResolution } = model?.limits ?? {}
  return supportedResolutions.length === 0 && defaultResolution ? [defaultResolution] : supportedResolutions
}

export function cloudVideoSelectableResolutions(model: Model): string[] {
  const native = cloudVideoResolutions(model)
  if (!offersSuperResolution(model)) return native
  return [...native, ...CLOUD_VIDEO_SUPER_RESOLUTIONS].sort((left, right) => heightRank(left) - heightRank(right))
}

export function resolveCloudVideoResolution(model: Model, stored?: string | null): string | null {
  if (stored && isCloudVideoSuperResolution(stored) && offersSuperResolution(model)) return stored
  const native = cloudVideoResolutions(model)
  return [stored, model?.limits.defaultResolution].find((wanted) => wanted && native.includes(wanted)) ?? native[0] ?? null
}

export function cloudVideoDurations(model: Model): number[] {
  if (!model) return []
  const minimum = Math.ceil(normalizeDurationBoundary(model.limits.minDurationSeconds, MIN_VIDEO_DURATION_SECONDS))
  return wholeSecondsBetween(minimum, Math.floor(normalizeDurationBoundary(model.limits.maxDurationSeconds, minimum)))
}

export function cloudVideoSupportsDuration(model: Model, seconds: number): boolean {
  return cloudVideoDurations(model).includes(seconds)
}

/** Shortened rather than lengthened, since seconds cost credits. */
export function resolveCloudVideoDuration(model: Model, stored?: number | null): number {
  const durations = cloudVideoDurations(model)
  const preferred = stored ?? DEFAULT_KIE_VIDEO_DURATION_SECONDS
  return durations.findLast((seconds) => seconds <= preferred) ?? durations[0] ?? DEFAULT_KIE_VIDEO_DURATION_SECONDS
}

export function cloudVideoAudioGenerationMode(model: Model): AudioGenerationMode {
  return model?.audioGenerationMode ?? 'optional'
}

/** Whether a video has sound, given what is wished for. */
export function resolveGenerateAudio(mode: AudioGenerationMode, wanted: boolean): boolean {
  return mode === 'optional' ? wanted : mode === 'always'
}

/** A model that names no kinds is taken to accept all. */
export function cloudVideoSupportsReferenceKind(model: Model, kind: ReferenceMediaKind): boolean {
  const kinds = model?.limits.supportedReferenceKinds ?? []
  return kinds.length === 0 || kinds.includes(kind)
}

export function prepareCloudVideoReferences<Entry extends Reference>(model: Model, references: readonly Entry[]) {
  const isAccepted = ({ mediaKind = 'image' }: Entry) => cloudVideoSupportsReferenceKind(model, mediaKind)
  return { accepted: references.filter(isAccepted), unsupported: references.filter((reference) => !isAccepted(reference)) }
}

export function countReferences(references: readonly Reference[]): ReferenceCounts {
  const counts = { image: 0, video: 0, audio: 0 }
  for (const { mediaKind = 'image' } of references) counts[mediaKind] += 1
  return counts
}

export const totalReferences = ({ image, video, audio }: ReferenceCounts): number => image + video + audio

export function referenceCountViolation({ limits }: CloudVideoModel, counts: ReferenceCounts): ReferenceLimitViolation | null {
  const checks = [
    ['assets', totalReferences(counts), limits.maxReferenceAssets],
    ['images', counts.image, limits.maxReferenceImages],
    ['videos', counts.video, limits.maxReferenceVideos],
    ['audios', counts.audio, limits.maxReferenceAudios],
  ] as const
  return checks.find(([, count, limit]) => limit !== null && count > limit)?.[0] ?? null
}

function offersSuperResolution(model: Model): boolean {
  return cloudVideoResolutions(model).some((resolution) => resolution.toLowerCase() === cloudVideoSuperBaseResolution)
}

function heightRank(resolution: string): number {
  if (!/^\d/.test(resolution)) return Number.MAX_SAFE_INTEGER
  return Number.parseInt(resolution, 10) * (/k$/i.test(resolution) ? 1000 : 1)
}

function normalizeDurationBoundary(limit: number | null, fallback: number): number {
  return limit !== null && limit > 0 ? limit : fallback
}
