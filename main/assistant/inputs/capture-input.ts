import type { AssistantAttachment } from '#schema/records/assistant-attachment'
import type {
  AssistantAttachmentSelection,
  AssistantInputManifest,
  AssistantInputRange,
  AssistantMentionSelection,
} from '#schema/records/assistant-inputs'
import { ASSISTANT_ATTACHMENT_LIMIT, ASSISTANT_MENTION_LIMIT } from '#schema/records/assistant-limits'
import type { LocalStore } from '../../store'
import { requireAttachment } from './input-files'
import { captureAssistantMentions } from './mentions'

/** `usual` and `longest` are distances from start to end: pages 1 to 4 are 3 apart. */
const PAGES = { first: 1, usual: 3, longest: 7 }
const SECONDS = { first: 0, usual: 30, longest: 120 }

/** Freezes what a message carries, so that later edits neither change it nor leak into it. */
export function captureAssistantInput(
  store: LocalStore,
  projectId: string,
  attachments: readonly AssistantAttachmentSelection[] = [],
  mentions: readonly AssistantMentionSelection[] = [],
): AssistantInputManifest | undefined {
  if (attachments.length + mentions.length === 0) return undefined
  const hasRepeats = new Set(attachments.map(({ id }) => id)).size < attachments.length
  if (hasRepeats || attachments.length > ASSISTANT_ATTACHMENT_LIMIT || mentions.length > ASSISTANT_MENTION_LIMIT) {
    throw new Error('AGENT_INPUT_TOO_LARGE')
  }
  return {
    attachments: attachments.map(({ id, range: requested }) => {
      const attachment = requireAttachment(store, projectId, { id })
      const range = inputRange(attachment, requested)
      return { ...attachment, ...(range && { range }) }
    }),
    mentions: captureAssistantMentions(store, projectId, mentions),
  }
}

/** The pages or seconds to look at; nothing for a file that has neither. */
export function inputRange(
  { pageCount, durationSeconds }: Pick<AssistantAttachment, 'pageCount' | 'durationSeconds'>,
  requested?: Partial<AssistantInputRange>,
): AssistantInputRange | undefined {
  const last = pageCount ?? durationSeconds
  if (last === undefined) {
    if (requested) throw new Error('AGENT_INPUT_RANGE')
    return undefined
  }
  const { first, usual, longest } = pageCount ? PAGES : SECONDS
  const { start = first, end = Math.min(last, start + usual) } = requested ?? {}
  const isOrdered = pageCount ? Number.isInteger(start) && Number.isInteger(end) && start <= end : start < end
  if (!isOrdered || start < first || end > last || end - start > longest) throw new Error('AGENT_INPUT_RANGE')
  return { start, end }
}
