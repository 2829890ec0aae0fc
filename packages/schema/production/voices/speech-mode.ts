import { isOneOf } from '../../record-reading'
import { extractDialogueSpeakerLabels, foldDialogue, hasSpokenWords, isNarrationLabel, NARRATOR_LABELS, WORD_APOSTROPHE } from './dialogue'

export const SCRIPT_SPEECH_MODES = ['dialogue', 'inner_narration', 'narration', 'offscreen_dialogue', 'none'] as const
export type ScriptSpeechMode = (typeof SCRIPT_SPEECH_MODES)[number]

const INNER_NARRATION = /内心旁白|内心独白|心の声|モノローグ|inner narration|inner monologue/iu
const OFFSCREEN = /画外音|画面外|off[- ]?screen/iu
const NARRATOR = `(?:${[...NARRATOR_LABELS, 'voice-over', 'ボイスオーバー'].join('|')})`
const NARRATOR_WITH_NOTE = new RegExp(`^${NARRATOR}\\s*\\(`, 'iu')

// What the notes behind a speaker tell, such as "Amos (hoarse, narrator)".
const THOUGHT_NOTE = /^(?:心の声|モノローグ)$/u
const OS_NOTE = /^o\.?\s?s\.?$/iu
const OFFSCREEN_NOTE = /画外$|画面の外(?:$|から)|声(?:だけ|のみ)$|^(?:只闻其声|只有声音|voice only|off[- ]camera)$/iu
/** A character who tells the story. */
const NARRATOR_NOTE = new RegExp(`${NARRATOR}$|^(?:v\\.?\\s?o\\.?|語り)$`, 'iu')

/** One that is never closed is taken too, without its last group: else each further opening mark would be followed to the end. */
const QUOTED_RUN = new RegExp(`(?!${WORD_APOSTROPHE})["“‘']((?:${WORD_APOSTROPHE}|[^"”’'])+)(["”’'])?`, 'gu')
const SOUND_SEPARATORS = '[…·，。！？、,.!?\\-—\\s]'
const nonLinguisticSoundPattern = new RegExp(
  `^(?:(?:咕噜|咕咚|扑通|哗啦|滴答|轰隆|砰|啪|咔嚓|吱呀|嗡|铛|叮|呼啸|沙沙|潺潺|gurgle|splash|drip|boom|bang|crack|buzz|clang|ding|whoosh|rustle|beep|tick|tock|ring|thud|woof)${SOUND_SEPARATORS}*)+$`,
  'iu',
)
const REPEATED_SYLLABLE = /^(.{1,4}?)\1{2,}$/su
/** An ellipsis, which folding writes as three dots, draws a sound out. */
const PUNCTUATION_BETWEEN = new RegExp(`(?:[,，。、!！?？]|(?<!\\.)\\.(?!\\.))${SOUND_SEPARATORS}*(?!${SOUND_SEPARATORS}).`, 'su')
/** What is repeated in speech, such as "跑", "不要", "wait", or a stammered "I" or "え", begins with none of these noises. */
const WORD =
  /^(?:(?![哈呵嘿嘻哼呜啊哇咳嗯唔噢哦咚咣哐嗒哒滴嘀嘟叮当铛砰啪嗡呼嘶吱咔咯咕嘎汪喵哗沙轰隆嗖唰噗嘭咻笃嗷呱喳叽哞咩嘘啦啧噼淅乒扑滋吭])\p{Script=Han}|\p{Script=Hiragana}{2}|(?![はひふへほあうんわぎぐ])\p{Script=Hiragana}|i$|(?![aeiou]*h+[aeiou]*$)[a-z]{2})/iu
const SOUND_MAX_LENGTH = 48

export function inferScriptSpeechMode(dialogue: string | null | undefined): ScriptSpeechMode {
  const text = foldDialogue(dialogue)
  if (!hasSpokenWords(text) || looksLikeNonLinguisticSound(text)) return 'none'
  if (INNER_NARRATION.test(text)) return 'inner_narration'
  if (OFFSCREEN.test(text)) return 'offscreen_dialogue'
  return NARRATOR_WITH_NOTE.test(text) ? 'narration' : 'dialogue'
}

/** The mode stored with the shot, else the one that its dialogue tells. */
export function resolveScriptSpeechMode(shot: { speechMode?: unknown; dialogueOrNarration?: string | null }): ScriptSpeechMode {
  return isOneOf(SCRIPT_SPEECH_MODES, shot.speechMode) ? shot.speechMode : inferScriptSpeechMode(shot.dialogueOrNarration)
}

/** How the dialogue is to be performed: one whose label tells of a narrator or an unseen speaker moves nobody's lips. */
export function resolveSpeechDelivery(mode: ScriptSpeechMode, dialogue: string | null | undefined): ScriptSpeechMode {
  if (mode !== 'dialogue') return mode
  const labels = extractDialogueSpeakerLabels(dialogue)
  if (labels.length > 0 && labels.every(isNarrationLabel)) return 'narration'
  const introduction = readIntroduction(dialogue)
  if (labels.length > 1) return mode
  const notes = listNotes(introduction)
  const isNoted = (pattern: RegExp) => notes.some((note) => pattern.test(note))
  // Chinese screenplays write "OS" for a thought, whose thinker is seen.
  const isThought = isNoted(THOUGHT_NOTE) || (isNoted(OS_NOTE) && /\p{Script=Han}\s*\(/u.test(introduction))
  if (isThought) return 'inner_narration'
  if (isNoted(NARRATOR_NOTE) || NARRATOR_WITH_NOTE.test(introduction)) return 'narration'
  return isNoted(OFFSCREEN_NOTE) || isNoted(OS_NOTE) ? 'offscreen_dialogue' : mode
}

/** What stands in front of the line itself: its speaker, and notes such as "(hoarse, from behind the door)". */
const readIntroduction = (dialogue: string | null | undefined) => /^[^:"“「『]*/u.exec(foldDialogue(dialogue))?.[0] ?? ''

const listNotes = (introduction: string) =>
  [...introduction.matchAll(/\(([^()]*)\)/gu)].flatMap(([, note = '']) => note.split(/[,、]/u).map((part) => part.trim()))

/** Whether a note beside the speaker tells something of how, or from where, the line is spoken. */
export const hasSpeakerNote = (dialogue: string | null | undefined) => listNotes(readIntroduction(dialogue)).some(Boolean)

/** Whether its speaker is elsewhere, or tells the story over the picture. */
export function isHeardFromElsewhere(mode: ScriptSpeechMode = 'dialogue', dialogue: string | null | undefined): boolean {
  return ['narration', 'offscreen_dialogue'].includes(resolveSpeechDelivery(mode, dialogue))
}

export function speechModeUsesCharacterVoice(mode: ScriptSpeechMode): boolean {
  return mode === 'dialogue' || mode === 'inner_narration' || mode === 'offscreen_dialogue'
}

export function speechModeHasGeneratedVoice(mode: ScriptSpeechMode): boolean {
  return mode !== 'none'
}

/** True for a sound effect or a repeated syllable such as laughter, which nobody speaks, when the text holds nothing else. */
export function looksLikeNonLinguisticSound(dialogue: string | null | undefined): boolean {
  return listUtterances(foldDialogue(dialogue)).every(isSound)
}

/** What is said, without the speaker's label and a closing note; of several quoted passages the first. */
function extractUtteranceContent(dialogue: string | null | undefined): string {
  const text = foldDialogue(dialogue)
  const quoted = findQuotedRuns(text)[0]?.[1]
  if (quoted !== undefined) return quoted.trim()
  const speech = text.slice(text.indexOf(':') + 1).trim() || text
  return speech.replace(/\([^()]*\)$/u, '').trim()
}

/** The quoted passages, and what follows a speaker's label without quotation marks. */
function listUtterances(text: string): string[] {
  const quoted = findQuotedRuns(text).map(([passage]) => passage)
  if (quoted.length === 0) return [text]
  const labelled = text
    .replace(QUOTED_RUN, '\n')
    .split('\n')
    .filter((line) => /:\s*[^\s(]/u.test(line))
  return [...quoted, ...labelled]
}

function findQuotedRuns(text: string): RegExpExecArray[] {
  return [...text.matchAll(QUOTED_RUN)].filter(([, , closed]) => closed)
}

function isSound(utterance: string): boolean {
  const sound = extractUtteranceContent(utterance)
    .replace(/["'“”‘’()（）[\]【】]/gu, '')
    .trim()
  if (sound === '' || sound.length > SOUND_MAX_LENGTH) return false
  if (nonLinguisticSoundPattern.test(sound)) return true
  const [, syllable = ''] = REPEATED_SYLLABLE.exec(sound.replace(new RegExp(SOUND_SEPARATORS, 'gu'), '')) ?? []
  // "救命！救命！救命！" is a cry for help, "哈哈！哈哈！" is laughter.
  return syllable !== '' && !WORD.test(syllable) && (Array.from(syllable).length === 1 || !PUNCTUATION_BETWEEN.test(sound))
}
