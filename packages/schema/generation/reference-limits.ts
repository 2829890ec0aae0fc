import type { CloudVideoModel } from './cloud-account'
import { REFERENCE_MEDIA_KINDS, type ReferenceMediaKind } from './media-requests'

/** How many media one video can refer to. Null is no limit. */
export type ReferenceLimits = Record<'total' | ReferenceMediaKind, number | null>

const SEEDANCE_20 = { total: 15, image: 9, video: 3, audio: 3 }
const SEEDANCE_25 = { total: 50, image: 30, video: 10, audio: 10 }
const UNKNOWN = { total: 50, image: null, video: null, audio: null }

/** Of a model under any of the names that providers of own keys have for it. */
export function videoReferenceLimits(model: string): ReferenceLimits {
  if (!/seedance[-_]?2/i.test(model)) return UNKNOWN
  return takesSoundAlone(model) ? SEEDANCE_25 : SEEDANCE_20
}

/** Whether sound may go without a picture or a video, which only Seedance 2.5 is known for. */
export const takesSoundAlone = (model: string): boolean => /seedance[-_]?2[-_.]5/i.test(model)

export function cloudVideoReferenceLimits({ limits }: CloudVideoModel): ReferenceLimits {
  const { maxReferenceAssets, maxReferenceImages, maxReferenceVideos, maxReferenceAudios } = limits
  return { total: maxReferenceAssets, image: maxReferenceImages, video: maxReferenceVideos, audio: maxReferenceAudios }
}

const REFUSALS = {
  total: 'GENERATION_REFERENCE_LIMIT_EXCEEDED',
  image: 'GENERATION_IMAGE_REFERENCE_LIMIT_EXCEEDED',
  video: 'GENERATION_VIDEO_REFERENCE_LIMIT_EXCEEDED',
  audio: 'GENERATION_AUDIO_REFERENCE_LIMIT_EXCEEDED',
} as const

/** The code of the error that a request with these references fails with. */
export function findReferenceLimitIssue(
  references: readonly { mediaKind?: ReferenceMediaKind | undefined }[],
  limits: ReferenceLimits,
): (typeof REFUSALS)[keyof typeof REFUSALS] | undefined {
  const count = (kind: ReferenceMediaKind) => references.filter(({ mediaKind = 'image' }) => mediaKind === kind).length
  const exceeded = REFERENCE_MEDIA_KINDS.find((kind) => count(kind) > (limits[kind] ?? Infinity))
  if (exceeded) return REFUSALS[exceeded]
  return references.length > (limits.total ?? Infinity) ? REFUSALS.total : undefined
}

export function assertWithinReferenceLimits(
  references: Parameters<typeof findReferenceLimitIssue>[0],
  limits: ReferenceLimits | undefined,
): void {
  const issue = limits && findReferenceLimitIssue(references, limits)
  if (issue) throw new Error(`[${issue}] The video refers to more than its model takes.`)
}
