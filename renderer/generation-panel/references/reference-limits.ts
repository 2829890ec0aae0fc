import { REFERENCE_MEDIA_KINDS, type ReferenceMediaKind } from '#schema/generation/media-requests'
import type { ReferenceLimits } from '#schema/generation/reference-limits'
import { inferAssetKind, inferMimeType } from '#schema/media-types'
import { isOneOf } from '#schema/record-reading'

const COUNTED = ['total', ...REFERENCE_MEDIA_KINDS] as const
type Counted = (typeof COUNTED)[number]

export type ReferenceCounts = Record<Counted, number>

/** What the chosen model takes. */
export interface ReferenceAllowance {
  modelLabel: string
  limits: ReferenceLimits
  supportedKinds: readonly ReferenceMediaKind[]
}

export type ReferenceFileIssue = { reason: 'unsupported_file' | 'unsupported_kind' } | { reason: 'limit'; kind: Counted; max: number }

/** Where a model names no limit. */
export const MAX_REFERENCES = 50

/** An input without a medium isn't counted. */
export function countReferenceItems(items: readonly { mediaKind?: ReferenceMediaKind }[]): ReferenceCounts {
  const count = (kind: ReferenceMediaKind) => items.filter(({ mediaKind }) => mediaKind === kind).length
  return { total: items.filter(({ mediaKind }) => mediaKind).length, image: count('image'), video: count('video'), audio: count('audio') }
}

export function countFreeSlots(counts: ReferenceCounts, { limits, supportedKinds }: ReferenceAllowance): number {
  const free = (kind: Counted) => Math.max(0, (limits[kind] ?? MAX_REFERENCES) - counts[kind])
  return Math.min(
    free('total'),
    supportedKinds.reduce((sum, kind) => sum + free(kind), 0),
  )
}

export function validateReferenceFileSelection(
  files: readonly Pick<File, 'name' | 'type'>[],
  existingCounts: ReferenceCounts,
  { limits, supportedKinds }: Omit<ReferenceAllowance, 'modelLabel'>,
): ReferenceFileIssue | undefined {
  const counts = { ...existingCounts }
  for (const { name, type } of files) {
    const kind = inferAssetKind(inferMimeType(name.slice(name.lastIndexOf('.')).toLowerCase()) ?? type)
    if (!isOneOf(REFERENCE_MEDIA_KINDS, kind)) return { reason: 'unsupported_file' }
    if (!supportedKinds.includes(kind)) return { reason: 'unsupported_kind' }
    counts.total += 1
    counts[kind] += 1
  }
  for (const kind of COUNTED) {
    const max = limits[kind] ?? (kind === 'total' ? MAX_REFERENCES : Infinity)
    if (counts[kind] > max) return { reason: 'limit', kind, max }
  }
  return undefined
}
