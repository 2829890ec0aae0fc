import { isNarrationLabel } from '../../production/voices/dialogue'
import { tellVoiceWish } from '../../production/voices/voice-wish'
import type { TextLanguage } from '../../text-language'
import { cleanPromptText, joinPresent } from '../prompt-text'
import { tellVoice, type VideoPromptReference } from './video-reference-bindings'

const WORDS = {
  zh: { opening: '以下内容没有参考素材，按文字呈现：', entry: '：', separator: '；', end: '。', voice: (name: string) => `${name}的声音` },
  en: {
    opening: 'Without a reference, as described: ',
    entry: ': ',
    separator: '; ',
    end: '.',
    voice: (name: string) => `${name}'s voice`,
  },
}
const VOICES = { zh: { female: '女声', male: '男声' }, en: { female: 'female', male: 'male' } }

/** What a model that takes no more media is told of whom and what these would have shown. */
export function describeUnsentReferences(
  references: readonly VideoPromptReference[],
  language: TextLanguage,
  { tellsWishes = false } = {},
): string {
  const words = WORDS[language]
  const entries = references.flatMap((reference) => {
    const isVoice = reference.mediaKind === 'audio'
    const name = cleanPromptText(reference.speakerName) || cleanPromptText(reference.referenceName)
    const text = isVoice ? describeVoice(reference, language, tellsWishes) : cleanPromptText(reference.performanceSummary)
    return name && text ? `${isVoice ? words.voice(name) : name}${words.entry}${text.replace(/[.。；;]+$/u, '')}` : []
  })
  return entries.length > 0 ? `${words.opening}${[...new Set(entries)].join(words.separator)}${words.end}` : ''
}

/** Whether the prompt tells in this way how its narrator sounds, who may have a name that it has nowhere else. */
export function describesNarrator(prompt: string, sent: readonly VideoPromptReference[]): boolean {
  const isTeller = (name: string) =>
    isNarrationLabel(name) || (prompt.split(name).length === 2 && !sent.some(({ referenceName }) => referenceName === name))
  return Object.values(WORDS).some(({ opening, separator, entry, voice }) => {
    const [, told = ''] = prompt.split(opening)
    const ending = voice('') + entry
    return told.split(separator).some((text) => text.includes(ending) && isTeller(text.slice(0, text.indexOf(ending))))
  })
}

function describeVoice(reference: VideoPromptReference, language: TextLanguage, tellsWishes: boolean): string {
  const { voiceGender } = reference
  // Clips remember these words, and would count as out of date with others.
  const { description } = tellVoice({ ...reference, voiceTraits: undefined }, language)
  const wish = tellsWishes ? tellVoiceWish(reference.voiceWish ?? '', language) : ''
  return joinPresent([voiceGender ? VOICES[language][voiceGender] : '', description, wish], language === 'zh' ? '，' : ', ')
}
