import type { GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import { listAssetNames } from '../mentions/mention-candidates'
import { identifyPersons, nameInScript, splitFormName } from './character-forms'
import { measureGap, type Row, type Story } from './told-story'

export interface UnknownName {
  name: string
  shots: GeneratedScriptShot[]
}

/** Latin words, and single Han characters, which carry a meaning of their own. */
const WORDS = /\p{Script=Latin}{3,}|\p{Script=Han}|\p{Script=Katakana}{2,}/gu
/** They stand in the names of quite different looks: "ten years earlier" and "ten years later", "老年男子" and "青年男子". */
const EMPTY_WORDS = new Set([
  ...'the and with after before from her his year years later earlier ago wearing dressed man woman boy girl'.split(' '),
  ...Array.from('的了后後前时時之在与和年代頃姿装男女子人'),
])
/** One Han character may be in anything. */
const SHARED_LETTERS = 2

/** A person in all their looks. */
interface Family {
  everyday: GeneratedScriptAsset | undefined
  looks: readonly GeneratedScriptAsset[]
  /** Normalised names of the person in no special look. */
  bareNames: ReadonlySet<string>
  /** Those of all looks. */
  names: ReadonlySet<string>
}

/**
 * The look of the same person that the name means. Both halves quote the story, so what each calls otherwise is told in the
 * same place. What that leaves open the words tell. A look that no asset shows is the everyday one.
 */
export function findForm(
  assets: readonly GeneratedScriptAsset[],
  { name, shots }: UnknownName,
  story: Story,
): GeneratedScriptAsset | undefined {
  const { person, form } = splitFormName(name) ?? { person: name, form: '' }
  const family = findFamily(assets, normalizeMentionText(person))
  const { everyday, looks } = family
  const rows = listRowsOf(family, story)
  // Rows that call one look by its name mean another one here.
  const left = looks.filter(
    (look) => !rows.some((row) => listNameKeys(look).some((key) => !family.bareNames.has(key) && row.names.includes(key))),
  )
  const calledInRows = new Map(left.map((look) => [look, findNameInRows(look, rows, family, story)]))
  const [fitting = []] = [
    left.filter((look) => calledInRows.get(look) === normalizeMentionText(name)),
    looks.filter((look) => countShared(form, splitFormName(nameInScript(look))?.form, ...(look.aliases ?? [])) >= SHARED_LETTERS),
    left.filter((look) => calledInRows.get(look) === undefined),
    everyday ? [everyday] : looks,
  ].filter((found) => found.length > 0)

  const closeness = (look: GeneratedScriptAsset) =>
    countShared(form, ...listAssetNames(look), look.summary, look.visualDescription, ...look.sourceEvidence)
  const now = Math.min(...shots.map((shot) => story.locate(shot.sourceEvidence) ?? Infinity))
  const since = (look: GeneratedScriptAsset) => {
    const told = story.locate(look.sourceEvidence) ?? Infinity
    return told <= now ? told : -1
  }
  return fitting.toSorted((first, second) => closeness(second) - closeness(first) || since(second) - since(first))[0]
}

function findFamily(assets: readonly GeneratedScriptAsset[], called: string): Family {
  const personOf = identifyPersons(assets)
  const known = assets.find((asset) => listNameKeys(asset).includes(called))
  const person = (known && personOf.get(known.id)) ?? called
  const family = assets.filter(({ id }) => personOf.get(id) === person)
  const everyday = family.find((look) => !splitFormName(nameInScript(look)))
  return {
    everyday,
    looks: family.filter((look) => look !== everyday),
    bareNames: new Set([called, person, ...(everyday ? listNameKeys(everyday) : [])]),
    names: new Set(family.flatMap(listNameKeys)),
  }
}

/** The shots that need the person, with what they call them. */
function listRowsOf({ bareNames, names }: Family, { rows }: Story): Row[] {
  const isOfFamily = (name: string) => names.has(name) || bareNames.has(name) || bareNames.has(splitFormName(name)?.person ?? '')
  return rows.map((row) => ({ ...row, names: row.names.filter(isOfFamily) })).filter((row) => row.names.length > 0)
}

/** What the storyboard calls the person where the story tells of the look. */
function findNameInRows(look: GeneratedScriptAsset, rows: readonly Row[], family: Family, { findPassages }: Story): string | undefined {
  const told = findPassages(look.sourceEvidence)
  const gaps = rows.map(({ passages }) => Math.min(...passages.flatMap((shown) => told.map((passage) => measureGap(shown, passage)))))
  const nearest = Math.min(...gaps)
  if (nearest === Infinity) return undefined
  const firstRowOf = (name: string) => rows.findIndex(({ names }) => names.includes(name))
  const names = rows.flatMap((row, position) => (gaps[position] === nearest ? row.names : []))
  const unknown = names.filter((name) => !family.names.has(name)).toSorted((first, second) => firstRowOf(second) - firstRowOf(first))
  // What changes a look may be shown before the look itself.
  const next = gaps.lastIndexOf(nearest) + 1
  const begun = rows[next]?.names.find((name) => !family.names.has(name) && firstRowOf(name) === next)
  return unknown[0] ?? begun ?? names[0]
}

export function listNameKeys(asset: GeneratedScriptAsset): string[] {
  return listAssetNames(asset).map(normalizeMentionText).filter(Boolean)
}

/** The letters of the words that the form has in common with the texts. */
function countShared(form: string, ...texts: (string | undefined)[]): number {
  const told = listWords(texts.join(' '))
  return [...listWords(form)].filter((word) => told.has(word)).join('').length
}

function listWords(text: string): Set<string> {
  return new Set(Array.from(text.toLowerCase().matchAll(WORDS), ([word]) => word).filter((word) => !EMPTY_WORDS.has(word)))
}
