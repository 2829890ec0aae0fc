import type { GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { changeRows, type PlayedCut } from '../../production/shots/editorial-shots'
import { normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import { isWithinSeconds, readVideoPromptTimelineBlocks } from '../../prompts/timeline/timed-video-prompt'
import { withoutBindingLine } from '../../prompts/video/video-reference-bindings'
import type { PromptNotShown } from '../../prompts/writing/not-shown'
import { toText } from '../../record-reading'
import { nameInShots } from '../assets/character-forms'
import { extractMentionedAssetIds, extractPlainNamedAssetIds, resolveRequiredAssetIds } from './mention-candidates'
import { listNamedIds } from './named-assets'
import { listUnseenIds } from './unseen-names'
import { withoutWornThings } from './worn-things'
import { findNamedLooks, listWrittenLooks, nameLooks } from './written-looks'
import { isReadByPrompt, withUnnamedThings } from './written-out'

// Whoever rewrites a picture may tell another look than the one that its row lists: "Adoniram, in his working frock" where he wore his Sunday
// coat, "a girl of six", the bowl before it broke. Or "father" comes in with "the lantern". Only the model that words the clip's prompt has read
// whom and which look that means. Without its reading, the row shows those whom it lists.

type Names = Parameters<typeof listWrittenLooks>[0]

interface OpenLooks {
  /** None for whom or what only a word for any may mean. */
  planned: GeneratedScriptAsset | undefined
  looks: readonly GeneratedScriptAsset[]
}

/**
 * Of whom and what the cut's rewritten picture may show another look, and whom and what it may show by a word for any. `known` may have
 * further looks than the storyboard.
 */
export function listOpenLooks(names: Names, cut: PlayedCut, clip: GeneratedScriptShot, known = names): OpenLooks[] {
  if (cut.plannedPicture === undefined) return []
  const { candidates, subjectOf } = known
  const assets = [...new Set(candidates.map(({ asset }) => asset))]
  const looksOf = (subject: string | undefined) => assets.filter(({ id }) => subjectOf.get(id) === subject)
  const subjectsOf = (ids: readonly string[]) => [...new Set(ids.map((id) => subjectOf.get(id)))]

  const listedIds = resolveRequiredAssetIds(listWrittenLooks(names, cut, clip), names.candidates, names.narratorId)
  const certainIds = extractPlainNamedAssetIds(toText(cut.visualDescription), names.candidates, true)
  const isStated = (subject: string | undefined) => findNamedLooks(known, cut, subject).some(({ explicit, isForm }) => explicit || isForm)
  const open = subjectsOf(listedIds).flatMap((subject): OpenLooks[] => {
    const looks = looksOf(subject)
    const [planned, ...others] = looks.filter(({ id }) => listedIds.includes(id))
    return looks.length > 1 && others.length === 0 && !isStated(subject) ? [{ planned, looks }] : []
  })
  const presentIds = [...listedIds, ...certainIds]
  const shown = assets.filter(({ id, kind }) => kind === 'prop' || presentIds.includes(id))
  const newIds = withoutWornThings(listNewcomers(known, cut), shown, cut.directorPlan)
  const newSubjects = subjectsOf(newIds).filter((subject) => !subjectsOf(presentIds).includes(subject))
  return [...open, ...newSubjects.map((subject) => ({ planned: undefined, looks: looksOf(subject) }))]
}

/** Whom and what only the new words name, also by a word for anybody or anything, or as a person of whom the story has another look. */
function listNewcomers(names: Names, cut: PlayedCut): string[] {
  const text = toText(cut.visualDescription)
  // A writer who marks names means those that are marked.
  if (/[@＠]/u.test(text)) return []
  const people = names.candidates.filter(({ asset }) => asset.kind === 'character')
  const placeIds = new Set(names.candidates.flatMap(({ id, asset }) => (asset.kind === 'scene' ? id : [])))
  const known = new Set(names.candidates.map(({ normalizedName }) => normalizedName))
  const bareNames = new Map(
    people.flatMap(({ id, asset }) => {
      const [name, normalizedName] = [toText(asset.persona), normalizeMentionText(asset.persona)]
      return name && !known.has(normalizedName) ? [[normalizedName, { id, name, normalizedName, asset }] as const] : []
    }),
  )
  const find = (words: string) => listNamedIds(words, [...names.candidates, ...bareNames.values()])
  const former = [...find(toText(cut.plannedPicture)), ...listUnseenIds(names, cut)]
  return find(text).filter((id) => !former.includes(id) && !placeIds.has(id))
}

/** The shot with the looks in which its prompt has read that its pictures show people and things. */
export function withReadLooks(names: Names, shot: GeneratedScriptShot): GeneratedScriptShot {
  if (!isRewritten(shot) || !isReadByPrompt(shot)) return shot
  const prompt = toText(shot.finalPrompt)
  // Behind the last cut stands whom and what no cut mentions.
  const { blocks } = readVideoPromptTimelineBlocks(withoutBindingLine(prompt))
  return settleLooks(names, shot, (startSeconds) => {
    const text = blocks.length > 1 ? blocks.find((one) => isWithinSeconds(one.startSeconds, startSeconds))?.text : prompt
    return extractMentionedAssetIds(toText(text), names.candidates)
  })
}

/** The same as the model says of them that words the next one. */
export function withAnsweredLooks(names: Names, shot: GeneratedScriptShot, told: readonly PromptNotShown[]): GeneratedScriptShot {
  const isOneCut = (shot.timelineSegments?.length ?? 0) < 2
  const answered = settleLooks(names, shot, (startSeconds) => {
    const ofCut = told.filter((one) => isOneCut || isWithinSeconds(one.startSeconds, startSeconds))
    const labels = ofCut.flatMap(({ looks = [] }) => looks.map(normalizeMentionText))
    return names.candidates.flatMap(({ id, asset }) => (labels.includes(normalizeMentionText(nameInShots(asset))) ? id : []))
  })
  return withReadLooks(names, answered)
}

const isRewritten = (shot: GeneratedScriptShot) =>
  [shot, ...(shot.timelineSegments ?? [])].some(({ plannedPicture }) => plannedPicture !== undefined)

function settleLooks(
  names: Names,
  shot: GeneratedScriptShot,
  listShownIds: (startSeconds: number) => readonly string[],
): GeneratedScriptShot {
  if (!isRewritten(shot)) return shot
  const left = new Set<string>()
  const resolve = (listed: readonly string[] | undefined) => resolveRequiredAssetIds(listed, names.candidates, undefined)
  // Which things are gone with the former words stays open.
  const settled = changeRows(withUnnamedThings(names, shot), (row) => {
    const shownIds = listShownIds('startSeconds' in row ? row.startSeconds : 0)
    const changed = listOpenLooks(names, row, shot).flatMap(({ planned, looks }) => {
      const [shown, ...others] = looks.filter(({ id }) => shownIds.includes(id))
      return shown && others.length === 0 && shown !== planned ? [{ planned, looks, shown }] : []
    })
    if (changed.length === 0) return row
    for (const { looks } of changed) for (const { id } of looks) left.add(id)
    const listed = listWrittenLooks(names, row, shot).flatMap((name) => {
      const [id] = resolve([name])
      const look = changed.find(({ planned }) => planned && planned.id === id)
      return look ? nameLooks(names, row, name, [look.shown]) : [name]
    })
    const newcomers = changed.flatMap(({ planned, shown }) => (planned ? [] : nameInShots(shown)))
    return { ...row, requiredAssetNames: [...new Set([...listed, ...newcomers])], plannedPicture: undefined }
  })
  if (left.size === 0) return shot
  // Another row may show them so.
  for (const id of resolve(settled.requiredAssetNames)) left.delete(id)
  const finalPromptMentionRefs = shot.finalPromptMentionRefs?.filter(({ scriptAssetId = '' }) => !left.has(scriptAssetId))
  return { ...settled, ...(finalPromptMentionRefs && { finalPromptMentionRefs }) }
}
