/*
 * Writes the request that asks a text model to edit a video prompt, and checks the answer against
 * the same input. Both steps derive the length range from the source prompt, so the model is told
 * the very maximum that its answer is held to. The checks run one after another and the first that
 * fails throws an error whose message starts with a code in brackets. An answer that passes is
 * returned trimmed and with plain line feeds.
 */
import type { TextLanguage } from '../../text-language'
import { mentionsAssetName } from '../mentions/asset-name-search'

/** A light polish smooths the wording of a user's video prompt and changes none of its facts. */

export interface VideoPromptPolishInput {
  prompt: string
  locale?: TextLanguage
  references?: readonly { kind: string; name: string }[]
}

export const VIDEO_PROMPT_POLISH_SYSTEM_PROMPT = [
  "Act as TovanStudio's careful copy editor of video prompts.",
  'Polish the wording you are given. Do not expand it into a screenplay and do not redesign the shot.',
  'Keep the event, the subjects and their identities, the location, props, actions, camera choices, dialogue, tone, and ending.',
  'Invent no people, objects, locations, weather, lighting changes, injuries, mechanisms, plot events, camera cuts, or timeline ranges.',
  'Keep every quoted line, every number, and every @ reference token exactly: quotations stay untranslated, numbers keep their digits, their order, and the word that follows them, and no number is added.',
  'Keep roughly the same length and structure. Improve clarity, flow, specificity, and executability only within the given length range.',
  'Return valid JSON with exactly one string field named prompt and nothing else: no analysis, alternatives, Markdown, or API parameters.',
].join('\n')

const EDITING_INSTRUCTION = 'Make the wording smoother, clearer, and easier for a video model to execute without adding source facts.'

/**
 * The straight quotation mark opens and closes alike, so its passages end at a line break;
 * otherwise one unpaired mark could swallow the lines below.
 */
const QUOTATIONS = [/“([^”]+)”/gu, /‘([^’]+)’/gu, /「([^」]+)」/gu, /『([^』]+)』/gu, /"([^"\n]*)"/gu]
/**
 * Has no g flag on purpose of its use: test() would otherwise remember a position between the
 * source and the answer.
 */
const BRACKETED_RANGE = /\[\s*\d+(?:\.\d+)?\s*[秒s]?\s*[-–—~～]\s*\d+(?:\.\d+)?\s*[秒s]?\s*\]/iu
/** Only a unit's first letter counts, so that "3 seconds" may become "3s". */
const NUMBER_WITH_UNIT = /\d+(?:\.\d+)?(?:\s*(?:秒|s|分钟|分|%|米|m|毫米|度|°))?/giu

/** In code points. Only the maximum is checked. */
export function resolveVideoPromptPolishLengthRange(prompt: string) {
  const sourceCharacters = Array.from(prompt.trim()).length
  // 100 characters give 80 to 160. For short prompts the 20 extra characters decide: 10 give 8 to
  // 30.
  return {
    sourceCharacters,
    recommendedMinimum: Math.max(1, Math.floor((sourceCharacters * 4) / 5)),
    maximum: Math.max(sourceCharacters + 20, Math.ceil((sourceCharacters * 8) / 5)),
  }
}

export function buildVideoPromptPolishRequest({ prompt, locale = 'zh', references }: VideoPromptPolishInput): string {
  const length = resolveVideoPromptPolishLengthRange(prompt)
  // The prompt travels inside JSON, so its quotation marks and line breaks can't mix with the
  // instructions. Without references the key is undefined, and JSON.stringify leaves it out.
  return [
    'Give the current video prompt a light polish. This is editing, not creative expansion.',
    `Aim for ${length.recommendedMinimum}-${length.maximum} characters; ${length.maximum} is a hard limit.`,
    'Do not add bracketed timeline ranges unless currentPrompt already has them.',
    'Return JSON only: {"prompt":"..."}',
    JSON.stringify({
      currentPrompt: prompt.trim(),
      outputLanguage: locale,
      editingInstruction: EDITING_INSTRUCTION,
      length,
      references: references?.length ? references.map(({ kind, name }) => ({ kind, name })) : undefined,
    }),
  ].join('\n')
}

/** The polished prompt. Throws when the model did more than polish. */
export function preparePolishedVideoPrompt(answer: string, { prompt, references = [] }: VideoPromptPolishInput): string {
  const polished = answer.replaceAll('\r\n', '\n').trim()
  // Line ends are unified on both sides, or a quotation over two lines would seem changed.
  const source = prompt.replaceAll('\r\n', '\n')
  if (polished === '') throw new Error('[VIDEO_PROMPT_POLISH_EMPTY] Text provider did not return a polished prompt.')

  const { maximum } = resolveVideoPromptPolishLengthRange(prompt)
  if (Array.from(polished).length > maximum)
    throw new Error(`[VIDEO_PROMPT_POLISH_TOO_LONG] Polished prompt exceeds ${maximum} characters.`)

  // Only the words between the marks are compared, so “你好” may become "你好". An empty quotation is
  // found in any text and never counts as changed.
  const quoted = QUOTATIONS.flatMap((pattern) => Array.from(source.matchAll(pattern), ([, text = '']) => text))
  const changed = quoted.find((text) => !polished.includes(text))
  if (changed) throw new Error(`[VIDEO_PROMPT_POLISH_DIALOGUE_CHANGED] Required source text changed: ${changed}`)

  // Stands before the comparison of numbers, since an added [0-3s] also adds numbers and would be
  // reported under the less exact code.
  if (!BRACKETED_RANGE.test(source) && BRACKETED_RANGE.test(polished)) {
    throw new Error('[VIDEO_PROMPT_POLISH_TIMELINE_ADDED] Light polish added a timeline range.')
  }
  if (listNumbers(source) !== listNumbers(polished)) throw new Error('[VIDEO_PROMPT_POLISH_NUMBER_CHANGED] Numeric source facts changed.')

  // Compares whether each reference is mentioned, not how often. One that neither text mentions
  // passes.
  const token = references.find(({ name }) => mentionsAssetName(source, name) !== mentionsAssetName(polished, name))
  if (token) throw new Error(`[VIDEO_PROMPT_POLISH_REFERENCE_CHANGED] Reference token changed: @${token.name}`)
  return polished
}

/**
 * The numbers in reading order, without inner blanks: "waits 3 seconds, walks 2 m" gives "3s 2m".
 * Reordering, adding or dropping a number therefore changes the result.
 */
function listNumbers(text: string): string {
  return Array.from(text.matchAll(NUMBER_WITH_UNIT), ([number]) => number.replace(/\s/gu, '')).join(' ')
}
