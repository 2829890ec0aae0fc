import { maskQuotedDialogue, NARRATOR_LABELS } from '../../production/voices/dialogue'
import type { ScriptSpeechMode } from '../../production/voices/speech-mode'
import { findQuotedPassages } from '../quoted-passages'
import { isPieceOfWord } from '../short-lines'

interface SegmentSpeech {
  dialogueOrNarration?: string
  speechMode: ScriptSpeechMode
  speakerName?: string
}

const NO_SPEECH = /无(?:对白|台词|旁白|言语)|(?:セリフ|台詞|ナレーション)(?:なし|無し)|no speech|no dialogue|no spoken words/iu
const SPEECH_AS_SOUND =
  /耳语|低语|喊话|(?:呼喊|喊叫|叫喊|吼叫|怒吼|呼叫|说话|讲话|交谈|旁白)的?声|\b(?:spoken words|dialogue|narration|whisper(?:ed|ing)?|shout(?:ed|ing)?|yell(?:ed|ing)?)\b/iu
const SPEAKER_WITH_NOTE = /[^\s:：]\s*[（(][^（()）]+[)）]/u
const SOURCE_SPEAKER = /^\s*(?:对白|台词|Dialogue|Speech)?\s*[@＠]?([^（()）:："“\n]{1,40})\s*[（(]/gimu
const OFFSCREEN = /画面?外|off[- ]?screen/iu
const SPOKEN_WITHOUT_MARKS = /[:：][^:：(（\n]*$/gmu
/** Of lines that are heard over the picture, however a prompt says so. */
const NARRATION = new RegExp(
  `独白|内心|心声|心想|心里|モノローグ|心の声|心の中|monologue|\\b(?:inner|internal) (?:voice|speech)\\b|\\b(?:thoughts?|think(?:s|ing))\\b|voice-over|\\bv\\.?\\s?o\\.?(?!\\w)|${NARRATOR_LABELS.join('|')}`,
  'iu',
)

/** The codes of what a cut's speech and sound fields make of its source dialogue. */
export function validateTimelineSpeech(source: SegmentSpeech, speech: string, sound: string): string[] {
  const dialogue = (source.dialogueOrNarration ?? '').trim()
  if (source.speechMode === 'none' || dialogue === '') return NO_SPEECH.test(speech) ? [] : ['explicit-no-speech']

  const written = normalizeSpeech(speech)
  const heard = normalizeSpeech(sound)
  const excerpts = speechExcerpts(dialogue).map(normalizeSpeech).filter(Boolean)
  const speakers = source.speakerName ? [source.speakerName] : Array.from(dialogue.matchAll(SOURCE_SPEAKER), ([, name = '']) => name.trim())
  const introduction = maskQuotedDialogue(speech).replace(SPOKEN_WITHOUT_MARKS, '')
  const faults = {
    'verbatim-speech': !holdsSpeech(speech, dialogue),
    'speech-not-sfx': excerpts.some((excerpt) => heard.includes(excerpt)) || SPEECH_AS_SOUND.test(sound),
    'speaker-and-tone': !SPEAKER_WITH_NOTE.test(speech),
    speaker: speakers.some(
      (speaker) => !written.includes(normalizeSpeech(speaker)) && !(isNarrator(speaker) && NARRATION.test(introduction)),
    ),
    'offscreen-speaker': source.speechMode === 'offscreen_dialogue' && !OFFSCREEN.test(speech),
    'narration-mode': ['narration', 'inner_narration'].includes(source.speechMode) && !NARRATION.test(introduction),
  }
  return Object.entries(faults).flatMap(([code, present]) => (present ? [code] : []))
}

/** A narrator is called in the prompt's language, and a character by their name. */
const isNarrator = (speaker: string) => NARRATOR_LABELS.includes(speaker.trim().toLowerCase())

/** Whether all that is spoken stands in the text, word for word. */
export function holdsSpeech(text: string, dialogue: string): boolean {
  const written = normalizeSpeech(text)
  return speechExcerpts(dialogue).every((excerpt) => written.includes(normalizeSpeech(excerpt)) && !isPieceOfWord(text, excerpt))
}

/** The words that are spoken: the quoted ones, else each line without its speaker and its closing note. */
export function speechExcerpts(text: string): string[] {
  const quoted = findQuotedPassages(text, 'double')
    .map((passage) => passage.text)
    .filter(Boolean)
  if (quoted.length > 0) return quoted
  return text
    .split(/\r?\n/u)
    .map((line) => (/^[^:：]*[:：](.+)$/u.exec(line)?.[1] ?? line).replace(/[（(][^)）]*[)）]\s*$/u, '').trim())
    .filter(Boolean)
}

/** Width forms and blanks don't tell two spoken texts apart. */
function normalizeSpeech(text: string): string {
  return text.normalize('NFKC').replace(/\s/gu, '')
}
