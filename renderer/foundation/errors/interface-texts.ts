import type { Translate } from '../texts/i18n'
import { interpolateMessage } from '../texts/interpolate-message'
import { listTexts, type MessageKey } from '../texts/messages'

/** Labels don't count: "Timeout" may be a service's word for a failure as well. */
const SENTENCE = /[.!?。！？]$/
/** Such a text goes on with what it announces, mostly names. */
const LEAD_IN = /[:：] ?$/
/** Only in texts about failures: elsewhere "{name} failed." would swallow a service's own words. */
const MAY_HOLD_VALUES = /(?:^|\.)errors\./
const PLACEHOLDER = /\{(\w+)\}/g

interface FilledText {
  key: MessageKey
  pattern: RegExp
  names: string[]
}

let known: { sentences: Map<string, MessageKey>; filled: FilledText[] } | undefined

/**
 * Failures are also stored and thrown as texts of the interface, with their values filled in. Says such a text in the
 * language that is current now; undefined for any other message.
 */
export function translateInterfaceText(message: string, t: Translate): string | undefined {
  known ??= collectTexts()
  const sentence = known.sentences.get(message)
  if (sentence) return t(sentence)
  for (const { key, pattern, names } of known.filled) {
    const [match, ...found] = pattern.exec(message) ?? []
    if (match === undefined) continue
    const values = Object.fromEntries(names.map((name, index) => [name, found[index] ?? '']))
    return interpolateMessage(t(key), values) + (found[names.length] ?? '')
  }
  return undefined
}

function collectTexts() {
  const sentences = new Map<string, MessageKey>()
  const filled: FilledText[] = []
  for (const [key, texts] of listTexts()) {
    for (const text of Object.values(texts)) {
      const names = [...text.matchAll(PLACEHOLDER)].map(([, name]) => name ?? '')
      if (names.length > 0 || LEAD_IN.test(text)) {
        if (MAY_HOLD_VALUES.test(key)) filled.push({ key, pattern: patternOf(text), names })
      } else if (SENTENCE.test(text) && !sentences.has(text)) sentences.set(text, key)
    }
  }
  return { sentences, filled }
}

function patternOf(text: string): RegExp {
  const fixed = text.split(/\{\w+\}/).map((part) => part.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&'))
  return new RegExp(`^${fixed.join('(.+?)')}${LEAD_IN.test(text) ? '(.+)' : ''}$`, 's')
}
