import { toText } from '../../record-reading'
import type { DirectedShot } from '../director-plan'
import { normalizeShotGenerationContract, type ShotGenerationContract, type ShotTransitionBoundary } from './shot-generation-contract'

/** Which media the next shot takes over, from none (an editing matter only) to the previous shot's last frame. */
export const GENERATED_SCRIPT_SHOT_LINK_REFERENCE_MODES = [
  'editorial_only',
  'shared_anchor',
  'designed_first_frame',
  'previous_last_frame',
] as const
export type GeneratedScriptShotLinkReferenceMode = (typeof GENERATED_SCRIPT_SHOT_LINK_REFERENCE_MODES)[number]

/** The cut between two consecutive shots of a generated script. */
export interface GeneratedScriptShotLink {
  id: string
  fromShotId: string
  toShotId: string
  narrativeBridge: string
  actionBridge: string
  stateBridge: string
  visualBridge: string
  audioBridge: string
  transition: ShotTransitionBoundary
  referenceMode: GeneratedScriptShotLinkReferenceMode
  /** The visible anchor that ties the two shots. */
  continuityAnchor?: string
  status: 'ready' | 'needs_review'
}

export interface LinkedShot extends DirectedShot {
  id: string
  index: number
  soundEffect?: string
}

export const SHOT_LINK_TEXT_LENGTHS = {
  narrativeBridge: 900,
  actionBridge: 1200,
  stateBridge: 1600,
  visualBridge: 1200,
  audioBridge: 900,
  continuityAnchor: 1200,
}

export function createShotLinkId(fromShotId: string, toShotId: string): string {
  return `script_shot_link:${fromShotId}:${toShotId}`
}

export function readShotTransition(shot: LinkedShot): ShotGenerationContract['transition'] | undefined {
  return normalizeShotGenerationContract(shot.generationContract)?.transition
}

/** The transition that two shots without a link of their own agree on. */
export function inferSharedTransition(from: LinkedShot, to: LinkedShot): ShotTransitionBoundary {
  return readShotTransition(to)?.incoming ?? readShotTransition(from)?.outgoing ?? { type: 'cut' }
}

export function sameTransitionBoundary(first: ShotTransitionBoundary | undefined, second: ShotTransitionBoundary): boolean {
  return (
    first !== undefined &&
    first.type === second.type &&
    toText(first.motif) === toText(second.motif) &&
    toText(first.anchorId) === toText(second.anchorId)
  )
}
