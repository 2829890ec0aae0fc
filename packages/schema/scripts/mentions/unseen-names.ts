import type { GeneratedScript, GeneratedScriptShot, GeneratedScriptTimelineSegment } from '../../production/generated-script'
import { listRowIds } from '../../production/shots/editorial-shots'
import { findNonOverlappingAssetNames, listWords } from '../../prompts/mentions/asset-name-search'
import { toText } from '../../record-reading'
import { extractPlainNamedAssetIds, type MentionCandidate, resolveRequiredAssetIds } from './mention-candidates'
import { listWrittenOnCard } from './title-cards'

// Whoever wrote a frame has said whom it names without showing them. That goes for a name for as long as it stands there in the same
// sense, whatever else the user corrects. Only what is newly written is read as it stands.

interface ToldNames extends Pick<GeneratedScript, 'framesWithUnseen'> {
  candidates: readonly MentionCandidate[]
  narratorId: string | undefined
}

/** The assets that the text of a clip or of one of its rows names without showing them. */
export function listUnseenIds(
  { framesWithUnseen = [], candidates, narratorId }: ToldNames,
  row: GeneratedScriptShot | GeneratedScriptTimelineSegment,
): string[] {
  const text = toText(row.visualDescription)
  const rowIds = 'sourceShotId' in row ? [row.sourceShotId] : listRowIds(row)
  const isTold = (frame: string) => frame !== '' && text.includes(frame)
  const frames = framesWithUnseen.filter(
    ({ shotId, visualDescription }) => isTold(visualDescription) || (shotId !== undefined && rowIds.includes(shotId)),
  )
  const cuts = 'timelineSegments' in row && row.timelineSegments && row.timelineSegments.length > 1 ? row.timelineSegments : [row]
  const told = [
    ...frames.map(({ visualDescription: frame, unseenNames }) => ({
      frame,
      unseenIds: resolveRequiredAssetIds(unseenNames, candidates, narratorId),
    })),
    ...cuts.flatMap((cut) => {
      const frame = toText(cut.visualDescription)
      const written = listWrittenOnCard(frame, candidates)
      return written.length > 0 ? { frame, unseenIds: written.map(({ id }) => id) } : []
    }),
  ]
  if (told.length === 0) return []
  const rest = told.reduce((words, { frame, unseenIds }) => withoutToldNames(words, frame, unseenIds, candidates), text)
  const seenIds = extractPlainNamedAssetIds(rest, candidates)
  return [...new Set(told.flatMap(({ unseenIds }) => unseenIds))].filter((id) => !seenIds.includes(id))
}

/** What of the text the frame hasn't told already. */
function withoutToldNames(text: string, frame: string, unseenIds: readonly string[], candidates: readonly MentionCandidate[]): string {
  if (text.includes(frame)) return text.replace(frame, '')
  const names = candidates.map(({ name }) => name)
  const unseenNames = new Set(candidates.flatMap(({ id, name }) => (unseenIds.includes(id) ? name : [])))
  const findNames = (told: string) => findNonOverlappingAssetNames(told, names).filter(({ label }) => unseenNames.has(label))
  const senses = findNames(frame).map((name) => readSense(frame, name))
  return findNames(text)
    .filter((name) => senses.some((sense) => isSameSense(sense, readSense(text, name))))
    .sort((first, second) => second.start - first.start)
    .reduce((rest, { start, end }) => `${rest.slice(0, start)} ${rest.slice(end)}`, text)
}

const SENTENCE_END = /[.。!?！？;；:：)）\]\n]/u
const WORDS_BEFORE = 4

interface Sense {
  /** The words in front of the name, and the next one behind it. */
  words: readonly string[]
  /** The same where one adjective is left out. */
  plainer: readonly (readonly string[])[]
  /** What the name only tells the owner of. */
  owned: string | undefined
}

/** "A portrait of an old man", "the old man's hat": the words around a name tell what it means there. */
function readSense(text: string, { start, end }: { start: number; end: number }): Sense {
  const before = listWords(text.slice(0, start).split(SENTENCE_END).at(-1) ?? '')
  const behind = text.slice(end)
  const [next = ''] = /^\s*[\p{L}\p{Nd}'’]+/u.exec(behind) ?? []
  const [owned] = /^(?:['’]s\s+\p{L}+|[的の][\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]{1,2})/u.exec(behind) ?? []
  const join = (words: readonly string[]) => [...words.slice(-WORDS_BEFORE), '…', ...listWords(next).slice(0, 1)]
  const plainer = before.flatMap((_, at) => (at > 0 && ARTICLE.test(before[at - 1]!) ? [join(before.toSpliced(at, 1))] : []))
  return { words: join(before), plainer, owned }
}

const ARTICLE = /^(?:an?|the|his|her|their|my|your|our|its)$/u

/** Whatever somebody does with Nora's letter, it doesn't show Nora, and neither does a photo of her that is faded now. */
function isSameSense(told: Sense, { words, plainer, owned }: Sense): boolean {
  return (told.owned !== undefined && told.owned === owned) || [words, ...plainer].some((others) => isAlike(told.words, others))
}

const isAlike = (words: readonly string[], others: readonly string[]) =>
  words.length === others.length && words.every((word, place) => isSameWord(word, others[place] ?? ''))

/** Also when one of its letters was put right. In Chinese and Japanese a single character is a word, and another one says something else. */
function isSameWord(word: string, other: string): boolean {
  if (word === other) return true
  if (![word, other].some((one) => /^\p{Script=Latin}{2}/u.test(one))) return false
  let [start, end] = [0, 0]
  while (word[start] === other[start]) start += 1
  while (end < Math.min(word.length, other.length) - start && word.at(-1 - end) === other.at(-1 - end)) end += 1
  const rest = word.slice(start, word.length - end)
  const otherRest = other.slice(start, other.length - end)
  return Math.max(rest.length, otherRest.length) === 1 || (rest.length === 2 && rest === `${otherRest.charAt(1)}${otherRest.charAt(0)}`)
}
