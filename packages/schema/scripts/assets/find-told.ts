import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { findNonOverlappingAssetNames, foldWords, normalizeMentionText, wholeName } from '../../prompts/mentions/asset-name-search'
import { buildMentionCandidates, listAssetNames, resolveRequiredAssetIds } from '../mentions/mention-candidates'
import { listOwnNames } from '../mentions/own-names'
import { nameInScript, splitFormName } from './character-forms'
import { measureGap, type Story } from './told-story'

const ARTICLE = /^(?:the|an?|his|her|their|my) (?=\p{L})/u
/** Behind them a name goes on about the same thing: "letter from Anna" is a letter, and "letter box" isn't. */
const MORE_ABOUT_IT = 'that|which|who|whose|of|from|with|without|for|in|on|at|by|to|under|behind|beside|near'

/**
 * Two pumpkins may be "pumpkin" in the storyboard, which is written without the names of the assets. Of those that no row calls by
 * a name of their own, it is the one that the story tells of in the words that the shot quotes. A place stays the same in a scene.
 */
export function settleShortNames(script: GeneratedScript, story: Story): GeneratedScript {
  const candidates = buildMentionCandidates(script)
  const names = [...new Set(script.shots.flatMap(({ requiredAssetNames = [] }) => requiredAssetNames))]
  const present = new Map(names.map((name) => [name, resolveRequiredAssetIds([name], candidates, undefined)[0]]))
  const listMeant = (assets: readonly GeneratedScriptAsset[]) => {
    const known = assets.map((asset) => ({ asset, names: listAssetNames(asset).map(readKind), isForm: splitFormName(nameInScript(asset)) }))
    return new Map(
      names.map((name) => {
        const id = present.get(name)
        const canMean = matchKind(readKind(name))
        const meant = known.filter(({ asset, names: others, isForm }) => asset.id === id || (!isForm && others.some(canMean)))
        const isOfKind = id === undefined || meant.some(({ asset }) => asset.id === id)
        return [name, isOfKind && meant.length > 1 ? meant.map(({ asset }) => asset) : []]
      }),
    )
  }
  const [props, scenes] = [listMeant(script.props), listMeant(script.scenes)]
  const settle = (meant: readonly GeneratedScriptAsset[] = [], name: string, quotes: readonly string[]) => {
    const [told, ...others] = meant.length > 0 ? findTold(meant, name, quotes, story) : []
    const isFree = names.every((other) => other === name || present.get(other) !== told?.id)
    return told && others.length === 0 && told.id !== present.get(name) && isFree ? told.name : undefined
  }
  const listQuotesOfScene = (name: string, { sceneNo }: GeneratedScriptShot) =>
    script.shots
      .filter((shot) => sceneNo !== undefined && shot.sceneNo === sceneNo && shot.requiredAssetNames?.includes(name))
      .flatMap(({ sourceEvidence = [] }) => sourceEvidence)
  const rename = (shot: GeneratedScriptShot): GeneratedScriptShot => {
    const { requiredAssetNames, sourceEvidence = [] } = shot
    const nameAnew = (name: string) =>
      settle(props.get(name), name, sourceEvidence) ??
      settle(scenes.get(name), name, [...sourceEvidence, ...listQuotesOfScene(name, shot)]) ??
      name
    return requiredAssetNames ? { ...shot, requiredAssetNames: requiredAssetNames.map(nameAnew) } : shot
  }
  return {
    ...script,
    shots: script.shots.map(rename),
    ...(script.editorialShots && { editorialShots: script.editorialShots.map(rename) }),
  }
}

function readKind(name: string): string {
  return foldWords(name).trim().replace(ARTICLE, '')
}

/** Whether a name is the short one or ends with it. A single Han character ends words for quite different things: "火车" is no "车". */
function matchKind(short: string): (name: string) => boolean {
  const kind = short.length > 1 ? new RegExp(`${wholeName(short)}(?:$| (?:${MORE_ABOUT_IT}) )`, 'u') : undefined
  return (name) => short !== '' && (name === short || (kind?.test(name) ?? false))
}

/** Those that the quoted words call by more than the short name, or that the assets quote from the same words. */
function findTold(assets: readonly GeneratedScriptAsset[], name: string, quotes: readonly string[], story: Story): GeneratedScriptAsset[] {
  const short = normalizeMentionText(name)
  const labels = assets.flatMap((asset) => [...listOwnNames(asset), ...listAssetNames(asset)])
  const found = new Set(
    quotes.flatMap((quote) => findNonOverlappingAssetNames(quote, labels)).map(({ label }) => normalizeMentionText(label)),
  )
  const passages = story.findPassages(quotes)
  return assets.filter((asset) => {
    const own = new Set(listOwnNames(asset).map(normalizeMentionText))
    const isNamed = listAssetNames(asset)
      .map(normalizeMentionText)
      .some((other) => found.has(other) && (own.has(other) || other.replace(ARTICLE, '') !== short.replace(ARTICLE, '')))
    return isNamed || story.findPassages(asset.sourceEvidence).some((told) => passages.some((shown) => measureGap(shown, told) === 0))
  })
}
