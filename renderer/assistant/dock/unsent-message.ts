/*
 * Keeps the unsent prompt and its mentions in localStorage, under two keys for each project, and
 * reads them back with a fallback for whatever is absent or unreadable.
 */
import { isRecord, toList } from '#schema/record-reading'
import type { AssistantMention } from '#schema/records/assistant-inputs'

const promptKey = (projectId: string) => `tovan-studio-assistant-prompt:${projectId}`
const mentionsKey = (projectId: string) => `tovan-studio-assistant-mentions:${projectId}`

interface UnsentMessage {
  prompt: string
  mentions: readonly AssistantMention[]
}

/** What was being written when the window closed. */
export function readUnsentMessage(projectId: string): UnsentMessage {
  // The parse runs inside the callback, so damaged JSON ends as undefined just like a refused
  // read. A key that is absent parses as an empty list.
  const mentions = toList(readStored(() => JSON.parse(localStorage.getItem(mentionsKey(projectId)) ?? '[]')))
  return {
    prompt: readStored(() => localStorage.getItem(promptKey(projectId))) ?? '',
    mentions: mentions.filter(isRecord) as unknown as AssistantMention[],
  }
}

function readStored<Value>(read: () => Value): Value | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

export function keepUnsentMessage(projectId: string, { prompt, mentions }: UnsentMessage): void {
  keep(promptKey(projectId), prompt)
  // No mentions are passed on as an empty text, which makes keep remove the key rather than store
  // '[]'.
  keep(mentionsKey(projectId), mentions.length > 0 ? JSON.stringify(mentions) : '')
}

function keep(key: string, text: string): void {
  try {
    if (text === '') localStorage.removeItem(key)
    else localStorage.setItem(key, text)
  } catch {
    // Then it lasts as long as the window.
  }
}
