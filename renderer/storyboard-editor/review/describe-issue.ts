import type { StoryboardIssue } from '#interface-rules/script-state/index'
import type { DialogText, DialogTextKey } from '../use-dialog-text'

/** `besideClip` is the number of the clip that the issue is listed under. */
export function describeIssue(issue: StoryboardIssue, text: DialogText, besideClip?: number): string {
  const { code, field, params, fromShotIndex = 0, toShotIndex = 0 } = issue
  const fieldName = field ? text(`quality.fields.${field}` as DialogTextKey) : ''
  const clip = besideClip === toShotIndex ? fromShotIndex : toShotIndex
  return text(`quality.issues.${code}` as DialogTextKey, { ...params, clip, field: fieldName })
}

export function describeIssueScope({ scope, shotIndex, fromShotIndex, toShotIndex }: StoryboardIssue, text: DialogText): string {
  if (scope === 'shot' && shotIndex) return text('quality.shotScope', { shot: shotIndex })
  if (scope === 'link' && fromShotIndex && toShotIndex) return text('quality.linkScope', { from: fromShotIndex, to: toShotIndex })
  return text('quality.globalScope')
}
