import { isOneOf } from '../record-reading'
import { foldDialogue, NARRATOR_LABELS, WORD_APOSTROPHE } from './dialogue'

export const SCRIPT_SPEECH_MODES = ['dialogue', 'inner_narration', 'narration', 'offscreen_dialogue', 'none'] as const
export type ScriptSpeechMode = (typeof SCRIPT_SPEECH_MODES)[number]

const INNER_NARRATION = /内心旁白|内心独白|inner narration|inner monologue/iu
const OFFSCREEN = /画外音|off[- ]?screen/iu
const NARRATOR_WITH_NOTE = new RegExp(`^(?:${NARRATOR_LABELS.join('|')}|voice-over)\\s*\\(`, 'iu')

const QUOTED_RUN = new RegExp(`(?!${WORD_APOSTROPHE})["“‘']((?:${WORD_APOSTROPHE}|[^"”’'])+)["”’']`, 'u')
const SOUND_SEPARATORS = '[…·，。！？、,.!?\\-—\\s]'
const nonLinguisticSoundPattern = new RegExp(
  `^(?:(?:咕噜|咕咚|扑通|哗啦|滴答|轰隆|砰|啪|咔嚓|吱呀|嗡|铛|叮|呼啸|沙沙|潺潺|gurgle|splash|drip|boom|bang|crack|buzz|clang|ding|whoosh|rustle)${SOUND_SEPARATORS}*)+$`,
  'iu',
)
const REPEATED_SYLLABLE = /^(.{1,4}?)\1{2,}$/su
/** An ellipsis, which folding writes as three dots, draws a sound out. */
const PUNCTUATION_BETWEEN = new RegExp(`(?:[,，。、!！?？]|(?<!\\.)\\.(?!\\.))${SOUND_SEPARATORS}*(?!${SOUND_SEPARATORS}).`, 'su')
const SOUND_MAX_LENGTH = 48

export function inferScriptSpeechMode(dialogue: string | null | undefined): ScriptSpeechMode {
  const text = foldDialogue(dialogue)
  if (text === '' || looksLikeNonLinguisticSound(text)) return 'none'
  if (INNER_NARRATION.test(text)) return 'inner_narration'
  if (OFFSCREEN.test(text)) return 'offscreen_dialogue'
  return NARRATOR_WITH_NOTE.test(text) ? 'narration' : 'dialogue'
}

/** The mode stored with the shot, else the one that its dialogue tells. */
export function resolveScriptSpeechMode(shot: { speechMode?: unknown; dialogueOrNarration?: string | null }): ScriptSpeechMode {
  return isOneOf(SCRIPT_SPEECH_MODES, shot.speechMode) ? shot.speechMode : inferScriptSpeechMode(shot.dialogueOrNarration)
}

export function speechModeUsesCharacterVoice(mode: ScriptSpeechMode): boolean {
  return mode === 'dialogue' || mode === 'inner_narration' || mode === 'offscreen_dialogue'
}

export function speechModeHasGeneratedVoice(mode: ScriptSpeechMode): boolean {
  return mode !== 'none'
}

/** True for a sound effect or a repeated syllable such as laughter, which nobody speaks. */
export function looksLikeNonLinguisticSound(dialogue: string | null | undefined): boolean {
  const sound = extractUtteranceContent(dialogue)
    .replace(/["'“”‘’()（）[\]【】]/gu, '')
    .trim()
  if (sound === '' || sound.length > SOUND_MAX_LENGTH) return false
  if (nonLinguisticSoundPattern.test(sound)) return true
  const [, syllable = ''] = REPEATED_SYLLABLE.exec(sound.replace(new RegExp(SOUND_SEPARATORS, 'gu'), '')) ?? []
  // "救命！救命！救命！" is a cry for help, "哈哈！哈哈！" is laughter.
  return syllable !== '' && (Array.from(syllable).length === 1 || !PUNCTUATION_BETWEEN.test(sound))
}

/** What is said, without the speaker's label and a closing note. */
export function extractUtteranceContent(dialogue: string | null | undefined): string {
  const text = foldDialogue(dialogue)
  const quoted = text.match(QUOTED_RUN)?.[1]
  if (quoted !== undefined) return quoted.trim()
  const speech = text.slice(text.indexOf(':') + 1).trim() || text
  return speech.replace(/\([^()]*\)$/u, '').trim()
}
