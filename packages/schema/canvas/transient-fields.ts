import { isRecord } from '../record-reading'

/** What a node records of a service's reports, and that it was looked at. Nothing is ever made from it. */
export const REPORTED_FIELDS: ReadonlySet<string> = new Set([
  'generationProviderStatus',
  'generationPollAttempt',
  'generationProgressUpdatedAt',
  'scriptOpenedAt',
])

/** What changes in a node while nobody edits it: a run's progress, what the page finds out about its media, and that it was looked at. */
export const TRANSIENT_FIELDS: ReadonlySet<string> = new Set([
  'updatedAt',
  // A click raises the node.
  'zIndex',
  'generationStage',
  ...REPORTED_FIELDS,
  'previewUrl',
  'imageAssetFilePath',
  'videoAssetFilePath',
  'audioAssetFilePath',
  'videoPosterBlobHash',
  'videoPosterSourceBlobHash',
  'videoPosterMimeType',
])

/** Whether two stored values differ in more than those fields, at any depth. */
export function hasLastingChange(before: unknown, after: unknown): boolean {
  if (before === after) return false
  if (Array.isArray(before) && Array.isArray(after)) {
    return before.length !== after.length || before.some((item, index) => hasLastingChange(item, after[index]))
  }
  if (!isRecord(before) || !isRecord(after)) return true
  for (const field in before) if (!TRANSIENT_FIELDS.has(field) && hasLastingChange(before[field], after[field])) return true
  for (const field in after) if (before[field] === undefined && after[field] !== undefined && !TRANSIENT_FIELDS.has(field)) return true
  return false
}
