import { splitClauses } from '../../clauses'
import type { DirectorPlan } from '../../production/director-plan'
import type { GeneratedScriptAsset } from '../../production/generated-script'
import { holdsAssetName, listWords } from '../../prompts/mentions/asset-name-search'
import { nameInScript, splitFormName } from '../assets/character-forms'
import { listAssetNames, listMentionableNames } from './mention-candidates'

const PREPOSITION = 'with|over|under|in|on|at|of|from|to|below|above|around|round|across|into'
/** Ends what a description calls a single thing: "a blue coat | with brass buttons", "a jersey | darned at the elbows", "赤いマント | を羽織る". */
const BETWEEN_THINGS = new RegExp(`[、()（）]|\\band\\b|\\b(?:[a-z]{3,}(?:ed|ing) )?(?:${PREPOSITION})\\b|和(?!服)|[与及をがにで]`, 'iu')
const EMPTY_WORD = /^(?:the|an?|his|her|their|my|的|の|い|な|色)$/u
/** What becomes of a thing that isn't worn, or not any longer. */
const HANDLED =
  /\b(?:hands?|arms?|fingers|holds?|holding|carr(?:y|ies|ied)|takes?|taken|off|lies|lying|hangs)\b|[手抱拿握提摘脱放置取]|床上|地上|桌/iu

/**
 * The assets that a row's text names, but for what somebody wears who is shown: that is in their picture already, and a second one
 * would be of another dress. What a row handles it needs by itself, "the dress goes from the cupboard into her hands".
 */
export function withoutWornThings(
  namedIds: readonly string[],
  shown: readonly GeneratedScriptAsset[],
  plan: Partial<DirectorPlan> | undefined,
): string[] {
  const wearers = shown.filter(({ kind }) => kind === 'character')
  const things = shown.filter(({ id, kind }) => kind === 'prop' && namedIds.includes(id))
  const worn = things.filter((thing) => wearers.some((wearer) => wears(wearer, thing)) && !isHandled(thing, plan))
  return namedIds.filter((namedId) => !worn.some(({ id }) => id === namedId))
}

/** By the name of their look, or by what their picture was ordered with. */
function wears(wearer: GeneratedScriptAsset, thing: GeneratedScriptAsset): boolean {
  const look = listFullWords(splitFormName(nameInScript(wearer))?.form ?? '')
  const clothes = [wearer.clothing, wearer.visualDescription].flatMap(splitClauses).flatMap((clause) => clause.split(BETWEEN_THINGS))
  const name = listFullWords(nameInScript(thing))
  // "The dress" may be any, so other names have to tell all that the look's does.
  const isNamesake = listMentionableNames(thing).some((other) => endsAlike(listFullWords(other), look))
  return isNamesake || [look, ...clothes.map(listFullWords)].some((told) => endsAlike(told, name))
}

const listFullWords = (text: string) => listWords(text).filter((word) => !EMPTY_WORD.test(word))

/** Whether one tells all that the name does, of the same thing: "long green silk dress" of a "green dress", but no "watch chain" of a "watch". */
function endsAlike(told: readonly string[], name: readonly string[]): boolean {
  if (name.length === 0 || told.at(-1) !== name.at(-1)) return false
  let next = 0
  for (const word of told) if (word === name[next]) next += 1
  return next === name.length
}

function isHandled(thing: GeneratedScriptAsset, plan: Partial<DirectorPlan> | undefined): boolean {
  const { initial, change, final } = plan?.propState ?? {}
  const told = [plan?.propContinuity, initial, change, final]
    .flatMap(splitClauses)
    .flatMap((clause) => clause.split(/、|\b(?:and|while)\b/iu))
  // Gloves, "手套", are in nobody's hand for their name.
  return told.some((clause) =>
    listAssetNames(thing)
      .filter(Boolean)
      .some((name) => holdsAssetName(clause, name) && HANDLED.test(clause.replace(name, ''))),
  )
}
