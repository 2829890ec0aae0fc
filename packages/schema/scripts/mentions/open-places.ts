import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { changeRows, type PlayedCut } from '../../production/shots/editorial-shots'
import { findNonOverlappingAssetNames } from '../../prompts/mentions/asset-name-search'
import { isWithinSeconds } from '../../prompts/timeline/timed-video-prompt'
import type { PromptNotShown } from '../../prompts/writing/not-shown'
import { toTexts } from '../../record-reading'
import { nameInShots } from '../assets/character-forms'
import { type MentionCandidate, resolveRequiredAssetIds } from './mention-candidates'
import { isReadByPrompt } from './written-out'

// A picture that somebody has rewritten may name another place than the one that its row lists. "She sleeps in the kitchen" plays there, and
// "She looks up at the lighthouse" doesn't: only the model that words the clip's prompt has read which. Without its reading, nobody moves.

interface Names extends Pick<GeneratedScript, 'scenes'> {
  candidates: readonly MentionCandidate[]
}

/** Where the cut may play, its own place first. None while that is certain. */
export function listOpenPlaces({ candidates, scenes }: Names, { newPlaceNames, requiredAssetNames }: PlayedCut): GeneratedScriptAsset[] {
  if (!newPlaceNames) return []
  const [own, others] = [requiredAssetNames, newPlaceNames].map((names) => {
    const ids = resolveRequiredAssetIds(names, candidates, undefined)
    return scenes.filter(({ id }) => ids.includes(id))
  }) as [GeneratedScriptAsset[], GeneratedScriptAsset[]]
  const added = others.filter((place) => !own.includes(place))
  return own.length > 0 && added.length > 0 ? [...own, ...added] : []
}

/** The shot with the places where its prompt has read that its pictures play. */
export function withReadPlaces(names: Names, shot: GeneratedScriptShot): GeneratedScriptShot {
  const isMentioned = ({ id }: GeneratedScriptAsset) =>
    (shot.finalPromptMentionRefs ?? []).some(({ scriptAssetId }) => scriptAssetId === id)
  return settlePlaces(names, shot, (places) => (isReadByPrompt(shot) ? places.filter(isMentioned) : []))
}

/** The same as the model says of them that words the next one. */
export function withAnsweredPlaces(names: Names, shot: GeneratedScriptShot, told: readonly PromptNotShown[]): GeneratedScriptShot {
  const isOneCut = (shot.timelineSegments?.length ?? 0) < 2
  const answered = settlePlaces(names, shot, (places, startSeconds) => {
    const answers = told.flatMap((one) => (isOneCut || isWithinSeconds(one.startSeconds, startSeconds) ? (one.place ?? []) : []))
    const labels = findNonOverlappingAssetNames(answers.join('\n'), places.map(nameInShots)).map(({ label }) => label)
    return places.filter((place) => labels.includes(nameInShots(place)))
  })
  return withReadPlaces(names, answered)
}

type Choose = (places: readonly GeneratedScriptAsset[], startSeconds: number) => readonly GeneratedScriptAsset[]

function settlePlaces(names: Names, shot: GeneratedScriptShot, choose: Choose): GeneratedScriptShot {
  if (![shot, ...(shot.timelineSegments ?? [])].some(({ newPlaceNames }) => newPlaceNames)) return shot
  const left = new Set<string>()
  const resolve = (listed: readonly string[] | undefined) => resolveRequiredAssetIds(listed, names.candidates, undefined)
  const settled = changeRows(shot, (row) => {
    const places = listOpenPlaces(names, row)
    const chosen = places.length > 0 ? choose(places, 'startSeconds' in row ? row.startSeconds : 0) : []
    if (chosen.length === 0) return row
    for (const { id } of places) left.add(id)
    const isPlace = (name: string) => resolve([name]).some((id) => places.some((place) => place.id === id))
    const others = toTexts(row.requiredAssetNames).filter((name) => !isPlace(name))
    return { ...row, requiredAssetNames: [...others, ...chosen.map(nameInShots)], newPlaceNames: undefined }
  })
  if (left.size === 0) return shot
  // Another row may play there.
  for (const id of resolve(settled.requiredAssetNames)) left.delete(id)
  const finalPromptMentionRefs = shot.finalPromptMentionRefs?.filter(({ scriptAssetId = '' }) => !left.has(scriptAssetId))
  return { ...settled, ...(finalPromptMentionRefs && { finalPromptMentionRefs }) }
}
