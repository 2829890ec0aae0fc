import { splitClauses } from '../clauses'
import { cutText, readRecord, readString, toText } from '../record-reading'
import type { WorldBundle } from '../records/world'

const MAX_LENGTH = 48
/** A clause that ends sooner says too little. */
const MIN_CLAUSE_LENGTH = 12
const CLAUSE_ENDS = ['。', '；', '，', '. ', '; ', ', ']

/** The first text that says anything, cut at the end of a clause, or else of a word. */
export function compactPerformanceSummary(...candidates: unknown[]): string | undefined {
  const text = collapse(candidates.map(toText).find(Boolean) ?? '')
  if (text.length <= MAX_LENGTH) return text || undefined
  const start = text.slice(0, MAX_LENGTH)
  const clauseEnd = Math.max(...CLAUSE_ENDS.map((end) => start.lastIndexOf(end)))
  // Chinese and Japanese have no spaces between words: one that stands far ahead ends nothing.
  const wordEnd = /^[a-zÀ-ɏ]{2}/i.test(text.slice(MAX_LENGTH - 1)) ? text.lastIndexOf(' ', MAX_LENGTH) : -1
  // In Japanese it ends a clause, in Chinese only an item of a list.
  const itemEnd = start.lastIndexOf('、')
  const end = [clauseEnd, itemEnd, wordEnd].find((position) => position >= MIN_CLAUSE_LENGTH)
  return end === undefined ? cutText(text, MAX_LENGTH) : text.slice(0, end).trim()
}

/** What the picture was last corrected to comes first: the character's description may not say it. */
export function characterPerformanceSummary(
  bundle: Pick<WorldBundle, 'assetImageVersions' | 'characters'>,
  characterId: string,
  blobHash: string | null,
  ...candidates: unknown[]
): string | undefined {
  const told = candidates.map(toText).find(Boolean) ?? ''
  const others = bundle.characters.flatMap(({ id, dna }) => (id === characterId ? [] : toText(dna.visualDescription)))
  const summary = compactPerformanceSummary(tellDifferenceFirst(told, others))
  const instruction = bundle.assetImageVersions
    .filter((version) => version.entityKind === 'character' && version.entityId === characterId && version.blobHash === blobHash)
    .map((version) => readString(readRecord(version.generationSource, 'assetRefinement'), 'instruction'))
    .find(Boolean)
  if (!instruction) return summary
  return [`当前设定图固定修订：${collapse(instruction)}`, summary].filter(Boolean).join('；')
}

const HUMAN = /^(?:an? )?(?:human|人类|人間)$/iu
/** So many clauses tell sex, age and face. */
const OPENING = 3

/** Somebody's other looks are described with the same face, and what makes this one, such as a beard, would be cut off. */
function tellDifferenceFirst(description: string, others: readonly string[]): string {
  const mark = ['，', '、'].find((used) => description.includes(used)) ?? ', '
  const listClauses = (text: string) => splitClauses(mark === '、' ? text.replaceAll(mark, '，') : text)
  const clauses = listClauses(description)
  const alike = others.map(listClauses).filter((other) => clauses.slice(0, OPENING).every((clause, place) => clause === other[place]))
  const own = clauses.filter((clause) => !alike.some((other) => other.includes(clause)))
  if (alike.length === 0 || own.length === 0) return description
  const [who = '', ...shared] = clauses.filter((clause) => !own.includes(clause) && !HUMAN.test(clause))
  return [who, ...own, ...shared].map((clause) => clause.replace(/^and /u, '')).join(mark)
}

function collapse(text: string): string {
  return text.replace(/\s+/gu, ' ')
}
