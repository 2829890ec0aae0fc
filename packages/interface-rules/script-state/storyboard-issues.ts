import type { GeneratedScriptShotLinkIssue } from '#schema/production/shots/shot-link-issues'
import type { StoryboardCraftIssueCode } from '#schema/scripts/craft/storyboard-craft-validation'

export type StoryboardIssueCode =
  | 'directorBibleFallback'
  | 'missingGlobalField'
  | 'missingComprehensionTest'
  | 'directorPlanFallback'
  | 'missingShotField'
  | 'invalidShotDuration'
  | 'invalidEditorialDuration'
  | 'shotContinuityMismatch'
  | 'missingAssetBinding'
  | 'unknownAssetName'
  | 'sceneAssetMismatch'
  | 'unitExceedsModelDurationCap'
  | 'unitExceedsModelSegmentCap'
  | 'lineExceedsShot'
  | `craft.${StoryboardCraftIssueCode}`
  | `shotLink.${GeneratedScriptShotLinkIssue}`

/** One finding about the storyboard as a whole, a shot, or the link between two shots. */
export interface StoryboardIssue {
  code: StoryboardIssueCode
  severity: 'error' | 'warning'
  scope: 'global' | 'shot' | 'link'
  field?: string
  shotId?: string
  shotIndex?: number
  /** For the placeholders of its message. */
  params?: Record<string, string | number>
  linkId?: string
  fromShotIndex?: number
  toShotIndex?: number
}

export const globalBibleFields = [
  'storyPremise',
  'theme',
  'narrativeArc',
  'emotionalArc',
  'pacingPlan',
  'visualStyle',
  'identityLock',
  'sceneLock',
  'propLock',
  'audioStrategy',
] as const

export const comprehensionTestFields = ['whoWantsWhat', 'whatBlocksIt', 'whatChanges', 'silentRead'] as const

export const directorPlanFields = [
  'sceneLocation',
  'sceneBeat',
  'dramaticPurpose',
  'cameraAngle',
  'composition',
  'blocking',
  'openingFrame',
  'actionProgression',
  'closingFrame',
  'referenceStrategy',
] as const

const PROMPT_BLOCKING_CODES = new Set<StoryboardIssueCode>([
  'invalidShotDuration',
  'invalidEditorialDuration',
  'craft.english_technical_leak',
])

export function isPromptCompositionBlockingIssue({ severity, code, field }: StoryboardIssue): boolean {
  return severity === 'error' && (PROMPT_BLOCKING_CODES.has(code) || (code === 'missingShotField' && field === 'visualDescription'))
}

export function isVideoGenerationBlockingIssue({ severity, code }: StoryboardIssue): boolean {
  return severity === 'error' || code === 'craft.english_technical_leak'
}
