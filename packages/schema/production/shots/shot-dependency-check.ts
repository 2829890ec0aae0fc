/*
 * Guards video requests whose clips must join up with other shots. The first check looks at one
 * shot: its dependency mode decides which boundaries need a matching continuity reference, and the
 * first gap found throws. The second gathers the media behind each anchor id over several shots
 * and throws when an anchor has more than one. Both find references through the same matcher, and
 * the first ends by running the second on its own shot.
 */
import { toText } from '../../record-reading'
import type { ShotGenerationContract } from './shot-generation-contract'

export type ShotBoundary = 'incoming' | 'outgoing'

/** What these checks read of an entry of a video request's `referenceImages` and `referenceMedia`, images first. */
export interface ShotContinuityReference {
  referenceRole?: string
  referenceName?: string
  label?: string
  continuityBoundary?: string
  blobHash?: string
  url?: string
}

export interface ShotMediaRequest {
  contract: ShotGenerationContract | null | undefined
  references: readonly ShotContinuityReference[]
}

export const SEQUENTIAL_INCOMING_STATE_REQUIRED_MESSAGE =
  'A shot that continues the previous shot needs an incoming state: describe what is visible in its first moment.'
export const SHARED_ANCHOR_REFERENCE_REQUIRED_MESSAGE =
  'A shot that depends on other shots needs a continuity reference for each boundary it shares with them.'
export const SHARED_ANCHOR_ID_REQUIRED_MESSAGE =
  'A shot with a shared anchor needs an anchor id on its incoming or its outgoing transition.'
const SHARED_ANCHOR_MEDIA_MISMATCH_MESSAGE = 'Shots that share a continuity anchor must all use the same reference media for it.'

/** Throws when a clip that depends on other shots would be generated without the media that joins it to them. */
export function assertDependentShotContinuityReference(
  contract: ShotGenerationContract | null | undefined,
  references: readonly ShotContinuityReference[] = [],
): void {
  if (contract?.dependency === 'sequential') {
    // The state is tested before the references, so a sequential shot that lacks both is told
    // about the state first.
    if (toText(contract.continuity.incomingState) === '') throw new Error(SEQUENTIAL_INCOMING_STATE_REQUIRED_MESSAGE)
    // An anchor id is optional here. Without one the matcher gets `undefined` and accepts a
    // continuity reference with any label, such as a last frame.
    const anchorId = toText(contract.transition.incoming.anchorId) || undefined
    if (!references.some((reference) => matchesContinuityAnchor(reference, 'incoming', anchorId))) {
      throw new Error(SHARED_ANCHOR_REFERENCE_REQUIRED_MESSAGE)
    }
  }
  if (contract?.dependency === 'shared_anchor') {
    const anchors = contractAnchorBoundaries(contract)
    // One named end is enough: an end without an id is dropped from the list and asks for no
    // reference.
    if (anchors.length === 0) throw new Error(SHARED_ANCHOR_ID_REQUIRED_MESSAGE)
    for (const { boundary, anchorId } of anchors) {
      if (references.some((reference) => matchesContinuityAnchor(reference, boundary, anchorId))) continue
      throw new Error(`${SHARED_ANCHOR_REFERENCE_REQUIRED_MESSAGE} Missing ${boundary} anchor "${anchorId}".`)
    }
    // A single shot can already disagree with itself, for example with two references labelled
    // `door` that carry different hashes, or one anchor at both ends with different media.
    assertSharedAnchorMediaConsistency([{ contract, references }])
  }
}

/** Throws when shots that name one anchor would be fed different media for it. */
export function assertSharedAnchorMediaConsistency(requests: readonly ShotMediaRequest[]): void {
  // Keyed by anchor id alone, not by boundary, so one shot's outgoing `door` is compared with the
  // next shot's incoming `door`.
  const mediaByAnchor = new Map<string, Set<string>>()
  for (const { contract, references } of requests) {
    if (contract?.dependency !== 'shared_anchor') continue
    for (const { boundary, anchorId } of contractAnchorBoundaries(contract)) {
      const media = mediaByAnchor.get(anchorId) ?? new Set()
      mediaByAnchor.set(anchorId, media)
      for (const reference of references) {
        const identity = readMediaIdentity(reference)
        // A set keeps equal identities once, so repeated references to the same media do no harm.
        if (identity && matchesContinuityAnchor(reference, boundary, anchorId)) media.add(identity)
      }
    }
  }
  for (const [anchorId, media] of mediaByAnchor) {
    if (media.size > 1) throw new Error(`${SHARED_ANCHOR_MEDIA_MISMATCH_MESSAGE} anchorId="${anchorId}".`)
  }
}

function contractAnchorBoundaries(contract: ShotGenerationContract): { boundary: ShotBoundary; anchorId: string }[] {
  return (['incoming', 'outgoing'] as const)
    .map((boundary) => ({ boundary, anchorId: toText(contract.transition[boundary].anchorId) }))
    .filter(({ anchorId }) => anchorId !== '')
}

/** Without an anchor id, any continuity reference of the boundary serves it. */
function matchesContinuityAnchor(reference: ShotContinuityReference, boundary: ShotBoundary, anchorId?: string): boolean {
  if (reference.referenceRole !== 'continuity') return false
  if (reference.continuityBoundary !== boundary && reference.continuityBoundary !== 'both') return false
  // The id may stand in either the name or the label; the comparison is exact and case-sensitive.
  return !anchorId || toText(reference.referenceName) === anchorId || toText(reference.label) === anchorId
}

/**
 * The hash wins, so one file under two addresses counts as the same media. The prefixes keep a
 * hash from being equal to an address with the same text.
 */
function readMediaIdentity({ blobHash, url }: ShotContinuityReference): string | undefined {
  if (toText(blobHash)) return `blob:${toText(blobHash)}`
  return toText(url) ? `url:${toText(url)}` : undefined
}
