import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { changeRows, type PlayedCut } from '../../production/shots/editorial-shots'
import { findNonOverlappingAssetNames, holdsAssetName } from '../../prompts/mentions/asset-name-search'
import { isWithinSeconds } from '../../prompts/timeline/timed-video-prompt'
import type { PromptNotShown } from '../../prompts/writing/not-shown'
import { PLAYS_ELSEWHERE } from '../../prompts/writing/optimization-instructions'
import { toTexts } from '../../record-reading'
import { nameInShots } from '../assets/character-forms'
import { type MentionCandidate, resolveRequiredAssetIds } from './mention-candidates'
import { isReadByPrompt } from './written-out'

// A picture that somebody has rewritten may play elsewhere than its row was planned. "She sleeps in the kitchen" plays there, "She looks up at
// the lighthouse" doesn't, and "In a dark barn, she counts her money" plays where nobody has drawn anything: only the model that words the clip's
// prompt has read which. Without its reading, nobody moves.

interface Names extends Pick<GeneratedScript, 'scenes'> {
  candidates: readonly MentionCandidate[]
  /** The same for all looks of a place. */
  subjectOf: ReadonlyMap<string, string>
}

/**
 * Where the cut may play unless it is elsewhere: in its own place, in those that its new words name, or in any other of the storyboard, as the
 * doorstep of a shop is in the street. None while that is certain.
 */
export function listOpenPlaces(
  { candidates, scenes, subjectOf }: Names,
  { newPlaceNames, requiredAssetNames }: PlayedCut,
): GeneratedScriptAsset[] {
  if (!newPlaceNames) return []
  const [own, others] = [requiredAssetNames, newPlaceNames].map((names) => {
    const ids = resolveRequiredAssetIds(names, candidates, undefined)
    return ids.flatMap((id) => scenes.find((scene) => scene.id === id) ?? [])
  }) as [GeneratedScriptAsset[], GeneratedScriptAsset[]]
  const likely = [...new Set([...own, ...others])]
  const isOther = ({ id }: GeneratedScriptAsset) => !likely.some((place) => subjectOf.get(place.id) === subjectOf.get(id))
  return own.length > 0 ? [...likely, ...scenes.filter(isOther)] : []
}

/** The shot with the places where its prompt has read that its pictures play. */
export function withReadPlaces(names: Names, shot: GeneratedScriptShot): GeneratedScriptShot {
  if (!isReadByPrompt(shot)) return shot
  const { finalPromptMentionRefs: refs, finalPromptSource } = shot
  // Users may have other reasons to leave a place out of a prompt of their own.
  const isElsewhere = finalPromptSource === 'optimized' && refs !== undefined
  return settlePlaces(names, shot, (places) => {
    // Assets that are read from the story once more have other ids.
    const read = places.filter((place) =>
      refs?.some(({ label, scriptAssetId }) => scriptAssetId === place.id || label === nameInShots(place)),
    )
    return read.length > 0 || isElsewhere ? read : undefined
  })
}

/** The same as the model says of them that words the next one. */
export function withAnsweredPlaces(names: Names, shot: GeneratedScriptShot, told: readonly PromptNotShown[]): GeneratedScriptShot {
  const isOneCut = (shot.timelineSegments?.length ?? 0) < 2
  const answered = settlePlaces(names, shot, (places, startSeconds) => {
    const answer = told.flatMap((one) => (isOneCut || isWithinSeconds(one.startSeconds, startSeconds) ? (one.place ?? []) : [])).join('\n')
    const labels = findNonOverlappingAssetNames(answer, places.map(nameInShots)).map(({ label }) => label)
    const read = places.filter((place) => labels.includes(nameInShots(place)))
    return read.length > 0 || holdsAssetName(answer, PLAYS_ELSEWHERE) ? read : undefined
  })
  return withReadPlaces(names, answered)
}

/** None of the places for a row that plays elsewhere, and nothing for one of which that isn't known. */
type Choose = (places: readonly GeneratedScriptAsset[], startSeconds: number) => readonly GeneratedScriptAsset[] | undefined

function settlePlaces(names: Names, shot: GeneratedScriptShot, choose: Choose): GeneratedScriptShot {
  if (![shot, ...(shot.timelineSegments ?? [])].some(({ newPlaceNames }) => newPlaceNames)) return shot
  const left = new Set<string>()
  const resolve = (listed: readonly string[] | undefined) => resolveRequiredAssetIds(listed, names.candidates, undefined)
  const settled = changeRows(shot, (row) => {
    const places = listOpenPlaces(names, row)
    const chosen = places.length > 0 ? choose(places, 'startSeconds' in row ? row.startSeconds : 0) : undefined
    if (!chosen) return row
    const ownIds = resolve(row.requiredAssetNames)
    const isPlace = (name: string) => resolve([name]).some((id) => places.some((place) => place.id === id))
    const others = toTexts(row.requiredAssetNames).filter((name) => !isPlace(name))
    const newIds = resolve(row.newPlaceNames)
    for (const { id } of places) if ([...ownIds, ...newIds].includes(id)) left.add(id)
    // A row that is still there shows what can be seen from there, too.
    const isHome = chosen.some(({ id }) => ownIds.includes(id) && !newIds.includes(id))
    const played = places.filter((place) => chosen.includes(place) || (isHome && ownIds.includes(place.id)))
    if (played.length > 0) return { ...row, requiredAssetNames: [...others, ...played.map(nameInShots)], newPlaceNames: undefined }
    // As if it had been planned where nobody has drawn anything.
    const directorPlan = { ...row.directorPlan, sceneLocation: PLAYS_ELSEWHERE }
    return { ...row, directorPlan, requiredAssetNames: [...others, PLAYS_ELSEWHERE], newPlaceNames: undefined }
  })
  if (left.size === 0) return shot
  // Another row may play there.
  for (const id of resolve(settled.requiredAssetNames)) left.delete(id)
  const finalPromptMentionRefs = shot.finalPromptMentionRefs?.filter(({ scriptAssetId = '' }) => !left.has(scriptAssetId))
  return { ...settled, ...(finalPromptMentionRefs && { finalPromptMentionRefs }) }
}
