import { cutAtClause, splitClauses, splitSentences, tellFirstClauses } from '../clauses'
import { splitFormName } from '../entity-names'
import { readRecord, readString, toText } from '../record-reading'
import type { CharacterRecord, SceneRecord, WorldBundle } from '../records/world'
import { readWrittenLanguage, type WrittenLanguage } from '../text-language'

/**
 * What a clip is told of a person, place or thing. Beside its picture a few clauses tell which it is; where a model takes no more pictures,
 * these words are all that it is made from. A Chinese or Japanese sign tells more than a letter.
 */
const MAX_LENGTHS = { zh: 200, ja: 200, en: 500 }
const LENGTHS_BESIDE_PICTURE = { zh: 48, ja: 48, en: 120 }

/** Of the first text that says anything, as much as stands beside a picture. */
export function compactPerformanceSummary(...candidates: unknown[]): string | undefined {
  const text = collapse(candidates.map(toText).find(Boolean) ?? '')
  return tellFirstClauses(text, LENGTHS_BESIDE_PICTURE[readWrittenLanguage(text)]) || undefined
}

/** What the picture was last corrected to comes first: the character's description may not say it. */
export function characterPerformanceSummary(
  bundle: Pick<WorldBundle, 'assetImageVersions' | 'characters'>,
  characterId: string,
  blobHash: string | null,
  ...candidates: unknown[]
): string | undefined {
  const own = bundle.characters.find(({ id }) => id === characterId)
  const looks = own ? listOtherLooks(own, bundle.characters) : []
  const told = tellDifferenceFirst(
    joinSentences(candidates.map(toText).find(Boolean), own?.dna.wardrobe),
    looks.map(({ dna }) => joinSentences(dna.visualDescription || dna.profile, dna.wardrobe)),
  )
  const instruction = bundle.assetImageVersions
    .filter((version) => version.entityKind === 'character' && version.entityId === characterId && version.blobHash === blobHash)
    .map((version) => readString(readRecord(version.generationSource, 'assetRefinement'), 'instruction'))
    .find(Boolean)
  if (!instruction) return shorten(told, MAX_LENGTHS)
  // Clips remember these words where there was no room for the picture, and would count as out of date with others.
  return [`当前设定图固定修订：${collapse(instruction)}`, shorten(told, LENGTHS_BESIDE_PICTURE)].filter(Boolean).join('；')
}

/** Of a place or thing. */
export function scenePerformanceSummary(scene: SceneRecord, scenes: readonly SceneRecord[]): string | undefined {
  const describe = ({ metadata, description }: SceneRecord) => joinSentences(metadata.visualDescription || description)
  return shorten(tellDifferenceFirst(describe(scene), listOtherLooks(scene, scenes).map(describe)), MAX_LENGTHS)
}

export function listOtherLooks<Asset extends CharacterRecord | SceneRecord>(asset: Asset, assets: readonly Asset[]): Asset[] {
  const subject = subjectOf(asset)
  // Taking all names apart would take long in a large World.
  const mayBeLook = (other: Asset) => 'dna' in other || other.name.startsWith(subject)
  return assets.filter((other) => other.id !== asset.id && mayBeLook(other) && subjectOf(other) === subject)
}

/** The same for all looks of a person, place or thing. */
function subjectOf(asset: CharacterRecord | SceneRecord): string {
  const persona = 'dna' in asset ? toText(asset.dna.persona) : ''
  return persona || (splitFormName(asset.name)?.person ?? asset.name)
}

/** Other looks are described with the same face or walls, and what makes this one, such as a beard, would be cut off. */
function tellDifferenceFirst(description: string, others: readonly string[]): string {
  const mark = ['，', '、'].find((used) => description.includes(used)) ?? ', '
  const listClauses = (text: string) => splitClauses(mark === '、' ? text.replaceAll(mark, '，') : text)
  const clauses = listClauses(description)
  const isShared = (clause: string) => others.some((other) => listClauses(other).includes(clause))
  if (!clauses.some(isShared)) return description
  // Species, sex and age.
  const [who, rest] = [clauses.slice(0, 2), clauses.slice(2)]
  const told = [...who, ...rest.filter((clause) => !isShared(clause)), ...rest.filter(isShared)]
  // Behind a comma, a sentence that ends with its verb would tell of what follows.
  const closed = mark === ', ' ? [] : splitSentences(description).map((sentence) => listClauses(sentence).at(-1))
  const text = told.map((clause) => clause.replace(/^and /u, '') + (closed.includes(clause) ? '。' : mark)).join('')
  return text.slice(0, -mark.length)
}

function shorten(text: string, maxLengths: Record<WrittenLanguage, number>): string | undefined {
  return cutAtClause(text, maxLengths[readWrittenLanguage(text)]) || undefined
}

export function joinSentences(...texts: unknown[]): string {
  const told = texts.map((text) => collapse(toText(text)).replace(/[.。；;，,]+$/u, '')).filter(Boolean)
  return told.join(readWrittenLanguage(told.join('')) === 'en' ? '. ' : '。')
}

function collapse(text: string): string {
  return text.replace(/\s+/gu, ' ')
}
