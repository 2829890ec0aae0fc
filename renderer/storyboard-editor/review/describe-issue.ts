import type { StoryboardIssue } from '#interface-rules/script-state/index'
import type { DialogText, DialogTextKey } from '../use-dialog-text'

export function describeIssue({ code, field, params }: StoryboardIssue, text: DialogText): string {
  const fieldName = field ? text(`quality.fields.${field}` as DialogTextKey) : ''
  return text(`quality.issues.${code}` as DialogTextKey, { ...params, field: fieldName })
}

export function describeIssueScope({ scope, shotIndex, fromShotIndex, toShotIndex }: StoryboardIssue, text: DialogText): string {
  if (scope === 'shot' && shotIndex) return text('quality.shotScope', { shot: shotIndex })
  if (scope === 'link' && fromShotIndex && toShotIndex) return text('quality.linkScope', { from: fromShotIndex, to: toShotIndex })
  return text('quality.globalScope')
}
