import { isText, type Locale, type MessageTree, type TextTree } from './text-tree'

/** Declared by whoever installs the texts, so that the foundation knows their keys and none of their screens. */
export interface InstalledTexts {}

export type MessageKey = InstalledTexts['key']

let families: readonly TextTree[] = []
const messages: Partial<Record<Locale, MessageTree>> = {}

/** The texts of a language are put together when it is first spoken: most users need one. */
export const MESSAGES: Readonly<Record<Locale, MessageTree>> = {
  get zh() {
    return (messages.zh ??= messagesOf('zh'))
  },
  get en() {
    return (messages.en ??= messagesOf('en'))
  },
  get ja() {
    return (messages.ja ??= messagesOf('ja'))
  },
}

export function installTexts(installed: readonly TextTree[]) {
  families = installed
}

function messagesOf(locale: Locale): MessageTree {
  const merged: Messages = {}
  for (const family of families) addMessages(merged, family, locale)
  return merged
}

interface Messages {
  [name: string]: string | Messages
}

function addMessages(messages: Messages, texts: TextTree, locale: Locale) {
  for (const [name, entry] of Object.entries(texts)) {
    if (isText(entry)) messages[name] = entry[locale]
    else addMessages((messages[name] ??= {}) as Messages, entry, locale)
  }
}
