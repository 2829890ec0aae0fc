/*
 * Defines what an unsent request carries besides its text, with pure functions that prepare and
 * reduce it. Attachments get a first range when they come in, mentions are merged with the
 * catalogue by id, and toInputSelection cuts both down to what a turn sends.
 */
import type { AssistantAttachment } from '#schema/records/assistant-attachment'
import type { AssistantTurnInput } from '#schema/records/assistant-conversation'
import type { AssistantInputRange, AssistantMention } from '#schema/records/assistant-inputs'

export interface DraftAttachment extends AssistantAttachment {
  range?: Partial<AssistantInputRange>
}

export interface AssistantInputDraft {
  attachments: readonly DraftAttachment[]
  /** Each as it was when it was mentioned. */
  mentions: readonly AssistantMention[]
}

export const EMPTY_ASSISTANT_INPUT: AssistantInputDraft = { attachments: [], mentions: [] }

const DEFAULT_PAGES = 4
const DEFAULT_SECONDS = 30

/**
 * Pages count from 1, seconds from 0. Ten pages give 1 to 4, two pages 1 to 2, and a sound of 12
 * seconds 0 to 12. A count that is missing or 0 sets no range.
 */
export function withDefaultRange(attachment: AssistantAttachment): DraftAttachment {
  const { pageCount, durationSeconds } = attachment
  if (pageCount) return { ...attachment, range: { start: 1, end: Math.min(DEFAULT_PAGES, pageCount) } }
  if (durationSeconds) return { ...attachment, range: { start: 0, end: Math.min(DEFAULT_SECONDS, durationSeconds) } }
  return attachment
}

/** The catalogue, in which what is mentioned keeps its revision, and stays after it has gone. */
export function pinMentions(catalogue: readonly AssistantMention[], mentioned: readonly AssistantMention[]): AssistantMention[] {
  // A Map keeps the place of the first entry and the value of the last. From a at revision 2 and b
  // in the catalogue, with a at revision 1 and c mentioned, come a at revision 1, b, c.
  return [...new Map([...catalogue, ...mentioned].map((mention) => [mention.id, mention])).values()]
}

/** The runtime refuses any further member. */
export function toInputSelection({ attachments, mentions }: AssistantInputDraft): Pick<AssistantTurnInput, 'attachments' | 'mentions'> {
  return {
    attachments: attachments.map(({ id, range }) => (range ? { id, range } : { id })),
    mentions: mentions.map(({ id, revision }) => ({ id, revision })),
  }
}
