import { canonicalJson } from '../canonical-json'
import type { CanvasWindow } from './canvas-document'

/** What changes in a node while nobody edits it: a run's progress, and what the page finds out about its media. */
const transientKeys: ReadonlySet<string> = new Set([
  'updatedAt',
  'generationStage',
  'generationProviderStatus',
  'generationPollAttempt',
  'generationProgressUpdatedAt',
  'scriptOpenedAt',
  'previewUrl',
  'imageAssetFilePath',
  'videoAssetFilePath',
  'audioAssetFilePath',
  'videoPosterBlobHash',
  'videoPosterSourceBlobHash',
  'videoPosterMimeType',
])

/** The text by whose hash both processes tell whether a selected node is still the one that the user saw. */
export function assistantNodeContent({ type, title, data }: Partial<Pick<CanvasWindow, 'type' | 'title' | 'data'>>): string {
  return canonicalJson({ type, title, data }, transientKeys)
}
