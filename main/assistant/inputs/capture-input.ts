/*
 * Turns the selected attachments and mentions of one message into a manifest. Limits are checked
 * before anything is looked up, then attachments are read back from the store and mentions are
 * matched against a newly built catalogue. The media total comes last because it depends on the
 * page ranges settled on the way.
 */
import type { AssistantAttachmentSelection, AssistantInputManifest, AssistantMentionSelection } from '#schema/records/assistant-inputs'
import { ASSISTANT_ATTACHMENT_LIMIT, ASSISTANT_MENTION_LIMIT } from '#schema/records/assistant-limits'
import type { LocalStore } from '../../store'
import { requireAttachment } from './input-files'
import { inputRange } from './input-range'
import { assertMediaFits, mediaCount } from './media-count'
import { captureAssistantMentions } from './mentions'

/** Freezes what a message carries, so that later edits neither change it nor leak into it. */
export function captureAssistantInput(
  store: LocalStore,
  projectId: string,
  attachments: readonly AssistantAttachmentSelection[] = [],
  mentions: readonly AssistantMentionSelection[] = [],
): AssistantInputManifest | undefined {
  if (attachments.length + mentions.length === 0) return undefined
  // Ids a, a give a set of one against a length of two, so a file chosen twice is refused.
  const hasRepeats = new Set(attachments.map(({ id }) => id)).size < attachments.length
  if (hasRepeats || attachments.length > ASSISTANT_ATTACHMENT_LIMIT || mentions.length > ASSISTANT_MENTION_LIMIT) {
    throw new Error('AGENT_INPUT_TOO_LARGE')
  }
  const manifest = {
    attachments: attachments.map(({ id, range: requested }) => {
      const attachment = requireAttachment(store, projectId, { id })
      const range = inputRange(attachment, requested)
      // A file without pages or seconds gets no range key.
      return { ...attachment, ...(range && { range }) }
    }),
    mentions: captureAssistantMentions(store, projectId, mentions),
  }
  // Once the request is accepted, the user's draft is gone.
  assertMediaFits(mediaCount(manifest))
  return manifest
}
