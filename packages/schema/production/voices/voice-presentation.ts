import { type CatalogueVoice, findCatalogueVoice } from './voice-catalogue'
import { VOICE_NAMES, VOICE_TONES } from './voice-words'

type Locale = 'zh' | 'en' | 'ja'

/** A built-in voice is stored under its Chinese name, and shown by what it is in the user's language. Any other keeps the name it was given. */
export function voiceDisplayName({ id, name }: { id?: string; name: string }, locale: Locale): string {
  if (findCatalogueVoice(id)?.name !== name) return name
  const ownName = VOICE_NAMES[name]?.[locale]
  if (ownName || locale === 'zh') return ownName ?? name
  return name.replace(/^[^-]+/, (kind) => VOICE_NAMES[kind]?.[locale] ?? kind).replace(/-(?=\d+$)/, ' ')
}

/** For an agent, which speaks its user's language and doesn't know that of the interface. */
export function voiceNameInAllLanguages({ id, name = '' }: { id?: string; name?: string }): string {
  const [en, zh, ja] = (['en', 'zh', 'ja'] as const).map((locale) => voiceDisplayName({ id, name }, locale))
  return en === name ? name : `${en} (zh ${zh}, ja ${ja})`
}

export function voiceDescription({ description }: CatalogueVoice, locale: Locale): string {
  if (locale === 'zh') return description
  const tones = description.split('、').map((tone) => VOICE_TONES[tone]?.[locale] ?? tone)
  return tones.join(locale === 'en' ? ', ' : '、')
}
