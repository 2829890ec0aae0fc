/*
 * Counts the pictures and sounds that a manifest will give a model from its records alone, so no
 * file has to be opened to refuse a message.
 */
import type { AssistantInputManifest, AssistantMentionReference } from '#schema/records/assistant-inputs'
import { inputRange } from './input-range'

/** Pictures and sounds that a model is given with one request. */
export const MAX_MEDIA_PARTS = 24
export const FRAMES_PER_VIDEO = 4

export function assertMediaFits(count: number): void {
  if (count > MAX_MEDIA_PARTS) throw new Error('AGENT_INPUT_TOO_MANY_PICTURES')
}

export function mediaCount({ attachments, mentions }: AssistantInputManifest): number {
  const counts = attachments.map((attachment) => {
    if (attachment.kind !== 'document') return attachment.kind === 'video' ? FRAMES_PER_VIDEO : 1
    // Without a chosen range the usual one counts: for a PDF of 20 pages that is 1 to 4, so 4 - 1
    // + 1 = 4 pictures. A plain text has no range and counts 0.
    const pages = attachment.range ?? inputRange(attachment)
    return pages ? pages.end - pages.start + 1 : 0
  })
  return [...counts, ...mentions.map(mentionMediaCount)].reduce((sum, count) => sum + count, 0)
}

export function mentionMediaCount({ kind, blobHash }: Pick<AssistantMentionReference, 'kind' | 'blobHash'>): number {
  if (!blobHash || kind === 'text' || kind === 'production' || kind === 'style') return 0
  return kind === 'video' ? FRAMES_PER_VIDEO : 1
}
