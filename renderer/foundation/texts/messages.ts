import { isText, LOCALES, type Locale, type MessageTree, messagesOf, type Text, type TextTree } from './text-tree'

/** Declared by whoever installs the texts, so that the foundation knows their keys and none of their screens. */
export interface InstalledTexts {}

export type MessageKey = InstalledTexts['key']

export const MESSAGES: Record<Locale, MessageTree> = { zh: {}, en: {}, ja: {} }

export function installTexts(families: readonly TextTree[]) {
  const { texts } = mergeTexts(families)
  for (const locale of LOCALES) MESSAGES[locale] = messagesOf(texts, locale)
}

/** One tree of all families, and the keys that more than one of them claims. */
export function mergeTexts(families: readonly TextTree[]): { texts: TextTree; clashes: string[] } {
  const clashes: string[] = []
  function merge(first: TextTree, second: TextTree, prefix: string): TextTree {
    const merged: Record<string, Text | TextTree> = { ...first }
    for (const [name, entry] of Object.entries(second)) {
      const known = Object.hasOwn(first, name) ? first[name] : undefined
      if (!known) merged[name] = entry
      else if (isText(known) || isText(entry)) clashes.push(prefix + name)
      else merged[name] = merge(known, entry, `${prefix}${name}.`)
    }
    return merged
  }
  return { texts: families.reduce((all, family) => merge(all, family, ''), {}), clashes }
}
