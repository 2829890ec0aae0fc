import type { AssistantAttachment } from '#schema/records/assistant-attachment'
import type { AssistantInputRange } from '#schema/records/assistant-inputs'

/** `usual` and `longest` are distances from start to end: pages 1 to 4 are 3 apart. */
const PAGES = { first: 1, usual: 3, longest: 7 }
const SECONDS = { first: 0, usual: 30, longest: 120 }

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
