/*
 * Checks a link against the two shots it joins and returns the codes of what is wrong, or an empty
 * list. Each possible issue is a row with its condition; rows that hold are kept in table order.
 * Nothing throws on a finding, so one call reports them together.
 */
import { toText } from '../../record-reading'
import { type GeneratedScriptShotLink, type LinkedShot, readShotTransition, sameTransitionBoundary } from './shot-link-record'

export type GeneratedScriptShotLinkIssue =
  | 'needsReview'
  | 'missingNarrativeBridge'
  | 'missingActionBridge'
  | 'missingStateBridge'
  | 'missingVisualBridge'
  | 'missingAudioBridge'
  | 'missingContinuityAnchor'
  | 'fromTransitionMismatch'
  | 'toTransitionMismatch'

/** What the storyboard validation reports about a link. */
export function getGeneratedScriptShotLinkIssues(
  link: GeneratedScriptShotLink,
  from: LinkedShot,
  to: LinkedShot,
): GeneratedScriptShotLinkIssue[] {
  // Both shots must state the link's transition in type, motif and anchor id. A shot without a
  // contract has no transition to compare and counts as a mismatch, even where the link is a plain
  // `cut`.
  const checks: [GeneratedScriptShotLinkIssue, boolean][] = [
    ['needsReview', link.status === 'needs_review'],
    ['missingNarrativeBridge', toText(link.narrativeBridge) === ''],
    ['missingActionBridge', toText(link.actionBridge) === ''],
    ['missingStateBridge', toText(link.stateBridge) === ''],
    ['missingVisualBridge', toText(link.visualBridge) === ''],
    ['missingAudioBridge', toText(link.audioBridge) === ''],
    ['missingContinuityAnchor', link.referenceMode !== 'editorial_only' && toText(link.continuityAnchor) === ''],
    ['fromTransitionMismatch', !sameTransitionBoundary(readShotTransition(from)?.outgoing, link.transition)],
    ['toTransitionMismatch', !sameTransitionBoundary(readShotTransition(to)?.incoming, link.transition)],
  ]
  return checks.filter(([, found]) => found).map(([issue]) => issue)
}
