import { commonTexts } from './common-texts'
import { type KeyOf, type Locale, type MessageTree, messagesOf } from './text-tree'

/** Every text of the interface. The texts of a screen stand beside its code and get their first name here. */
const TEXTS = {
  common: commonTexts,
}

export type MessageKey = KeyOf<typeof TEXTS>

export const MESSAGES: Record<Locale, MessageTree> = {
  zh: messagesOf(TEXTS, 'zh'),
  en: messagesOf(TEXTS, 'en'),
  ja: messagesOf(TEXTS, 'ja'),
}
