import { withoutHeldState } from '../../production/shots/shot-link-fallback'
import type { GeneratedScriptShotLink } from '../../production/shots/shot-link-record'
import { findGeneratedScriptShotLinks } from '../../production/shots/shot-links'
import { holdsAssetName, normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import type { ShotGenerationContract } from '../../production/shots/shot-generation-contract'
import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { listRowIds } from '../../production/shots/editorial-shots'
import { hasFormerPicture } from '../../production/shots/former-place'
import { nameInShots, scriptOfShot, splitFormName } from '../assets/character-forms'
import { readLooksOfScenes } from '../assets/looks-of-scene'
import { getScriptAssetCandidates, listMentionableNames, withAssets } from '../mentions/mention-candidates'
import { listOpenLooks } from '../mentions/open-looks'
import { listOpenPlaces } from '../mentions/open-places'
import { findOpenSpeaker } from '../mentions/open-speakers'
import { listOpenThings } from '../mentions/open-things'
import { ensureVideoPromptAssetMentions } from '../mentions/prompt-mentions'
import { readScriptMentions } from '../mentions/referenced-assets'
import { resolveScriptShotFinalPromptMentionRefs } from '../mentions/script-asset-mentions'
import { hasLostSomebody, listOpenAssets, withGoneElsewhere, withPerhapsGone, withUnnamedThings } from '../mentions/written-out'
import type { TextLanguage } from '../../text-language'
import {
  compactOptimizationAdjacentShot,
  compactOptimizationDirectorBible,
  compactOptimizationPromptContext,
  compactOptimizationShot,
  compactOptimizationShotLink,
  compactOptimizationShotOutline,
  compactOptimizationSourceText,
  compactOptimizationStoryAssets,
  compactScriptAsset,
  hasSpreadsheetTimelineEvidence,
} from '../../prompts/writing/optimization-context'
import { OPEN_LOOKS } from '../../prompts/writing/open-looks'
import { OPEN_SPEAKERS } from '../../prompts/writing/open-speakers'
import { OPEN_THINGS } from '../../prompts/writing/open-things'
import {
  ANSWER_LINES,
  listOptimizationInstructions,
  OPEN_PLACES,
  REWRITTEN_PICTURES,
} from '../../prompts/writing/optimization-instructions'
import { endWithClip } from '../../prompts/writing/optimized-video-prompt'
import { composeVisibleGeneratedScriptShotPromptFromFields } from '../../prompts/writing/script-shot-prompt'
import {
  endWithFilm,
  findVideoPromptSourceShot,
  resolveVideoPromptTimelineRanges,
  VIDEO_TIMELINE_FIELDS,
  VIDEO_TIMELINE_MOTION_PARTS,
  type VideoPromptSource,
  type VideoPromptTimelineRange,
} from '../../prompts/timeline/timed-video-prompt'
import { resolveTimelineCameraFocusLock, timelineCameraMeasures } from '../../prompts/timeline/timeline-camera'
import type { VideoPromptContext } from '../../prompts/video/video-prompt-context'
import { normalizeVideoPromptLayout } from '../../prompts/video/video-prompt-layout'
import { validateVideoPromptTimeline } from '../../prompts/timeline/video-prompt-timeline'

export { VIDEO_PROMPT_OPTIMIZATION_SYSTEM_PROMPT } from '../../prompts/writing/optimization-instructions'

export interface VideoPromptOptimizationInput extends VideoPromptSource {
  prompt: string
  locale?: TextLanguage
  /** What the user asked of the script. */
  sourceInstruction?: string
  /** The story that the script was made from. */
  sourceText?: string
  aspectRatio?: string
  generateAudio?: boolean
  generationContract?: ShotGenerationContract
  promptContext?: VideoPromptContext
  references?: readonly { kind: string; name: string; instruction?: string }[]
}

/** The request that has a language model rewrite the prompt of one clip: instructions, then the production context. */
export function buildVideoPromptOptimizationRequest(input: VideoPromptOptimizationInput): string {
  const shot = findVideoPromptSourceShot(input)
  const filmed = shot && endWithFilm(shot)
  const ranges = resolveVideoPromptTimelineRanges(input)
  const questions = input.sourceScript && filmed ? listQuestions(input.sourceScript, filmed) : []
  const payload = {
    ...composePayload(input, shot, filmed, ranges),
    ...Object.fromEntries(questions.map(({ field, cuts }) => [field, cuts])),
  }
  return [
    ...listOptimizationInstructions(ranges, Boolean(shot?.timelineSegments?.length), input.locale ?? 'zh'),
    ...(questions.length > 0 ? [ANSWER_LINES, ...questions.map(({ question }) => question)] : []),
    JSON.stringify(payload),
  ].join('\n')
}

/** What only whoever reads the pictures can tell, with the cuts of which it is open. */
const listQuestions = (script: GeneratedScript, shot: GeneratedScriptShot) =>
  [
    { question: REWRITTEN_PICTURES, field: 'rewrittenPicturesPerCut', cuts: listRewrittenPictures(script, shot) },
    { question: OPEN_PLACES, field: 'openPlacesPerCut', cuts: listOpenPlacesPerCut(script, shot) },
    { question: OPEN_SPEAKERS, field: 'openSpeakersPerCut', cuts: listOpenSpeakersPerCut(script, shot) },
    { question: OPEN_LOOKS, field: 'openLooksPerCut', cuts: listOpenLooksPerCut(script, shot) },
    { question: OPEN_THINGS, field: 'openThingsPerCut', cuts: listOpenThingsPerCut(script, shot) },
  ].filter(({ cuts }) => cuts.length > 0)

const listCuts = (shot: GeneratedScriptShot) =>
  shot.timelineSegments?.length ? shot.timelineSegments : [{ ...shot, startSeconds: 0, endSeconds: shot.durationSeconds }]

/** With the label of who may be only heard in it. */
function listOpenSpeakersPerCut(script: GeneratedScript, shot: GeneratedScriptShot): object[] {
  return listCuts(shot).flatMap((cut) => {
    const speaker = findOpenSpeaker(script, shot, cut)
    const { startSeconds, endSeconds, visualDescription, dialogueOrNarration } = cut
    return speaker ? [{ startSeconds, endSeconds, visualDescription, dialogueOrNarration, speaker: nameInShots(speaker) }] : []
  })
}

/** With the labels of the things that it may have only the names of. */
function listOpenThingsPerCut(script: GeneratedScript, shot: GeneratedScriptShot): object[] {
  return listCuts(shot).flatMap((cut) => {
    const things = listOpenThings(script, shot, cut).map(nameInShots)
    const { startSeconds, endSeconds, visualDescription } = cut
    return things.length > 0 ? [{ startSeconds, endSeconds, visualDescription, things }] : []
  })
}

/** With those who may be seen in another look than they were planned in. */
function listOpenLooksPerCut(script: GeneratedScript, shot: GeneratedScriptShot): object[] {
  const [names, known] = [readScriptMentions(script), readScriptMentions(withAssets(script, script.otherLooks ?? []))]
  const describe = (look: GeneratedScriptAsset) => ({ label: nameInShots(look), ...compactScriptAsset(look), name: undefined })
  return listCuts(shot).flatMap((cut, at) => {
    const row = { id: listRowIds(shot)[at]!, unit: shot, cut }
    /** As the scene shows them, or else the story's usual look of them. */
    const findLikeliest = (looks: readonly GeneratedScriptAsset[]) => {
      const own = looks.filter(({ id }) => names.subjectOf.has(id))
      return (own[0] && readLooksOfScenes(script)?.findInScene(row, own[0])) ?? own.find(({ name }) => !splitFormName(name)) ?? own[0]
    }
    const subjects = listOpenLooks(names, cut, shot, known).map(({ planned, looks }) => {
      const first = planned ?? findLikeliest(looks)
      const ordered = looks.toSorted((one, other) => Number(other.id === first?.id) - Number(one.id === first?.id))
      return { planned: planned ? nameInShots(planned) : 'nobody', looks: ordered.map(describe) }
    })
    const { startSeconds, endSeconds, visualDescription } = cut
    return subjects.length > 0 ? [{ startSeconds, endSeconds, visualDescription, subjects }] : []
  })
}

/** With the labels of the places that it may play in, the planned one first. */
function listOpenPlacesPerCut(script: GeneratedScript, shot: GeneratedScriptShot): object[] {
  return listCuts(shot).flatMap((cut) => {
    const places = listOpenPlaces(readScriptMentions(script), cut).map(nameInShots)
    const { startSeconds, endSeconds, directorPlan } = cut
    const visualDescription = hasFormerPicture(cut) ? undefined : cut.visualDescription
    return places.length > 0 ? [{ startSeconds, endSeconds, visualDescription, sceneLocation: directorPlan?.sceneLocation, places }] : []
  })
}

/** With the labels of those whom and what the words of a cut no longer name, or never did. */
function listRewrittenPictures(script: GeneratedScript, shot: GeneratedScriptShot): object[] {
  const mentions = readScriptMentions(script)
  const refs = resolveScriptShotFinalPromptMentionRefs(script, shot)
  const perhapsGone = withPerhapsGone(mentions, shot, (cut) => hasLostSomebody(mentions, cut))
  const asked = withUnnamedThings(mentions, withGoneElsewhere(mentions, perhapsGone))
  const cuts = asked.timelineSegments?.length ? asked.timelineSegments : [undefined]
  return cuts.flatMap((cut, at) => {
    const { formerIds } = listOpenAssets(mentions, cut ? { ...asked, timelineSegments: [cut] } : asked)
    const noLongerNamed = refs.flatMap(({ label, scriptAssetId = '' }) => (formerIds.includes(scriptAssetId) ? label : []))
    const { startSeconds, endSeconds, visualDescription, plannedPicture: formerDescription, formerAssetNames } = listCuts(shot)[at]!
    const isUnchanged = formerDescription === undefined && !formerAssetNames
    const told = { startSeconds, endSeconds, visualDescription, formerDescription, ...(isUnchanged && { isUnchanged }), noLongerNamed }
    return noLongerNamed.length > 0 ? [told] : []
  })
}

/** The draft, unless it only repeats what the unit's fields say. */
function compactOptimizationCurrentUserPrompt(
  prompt: string,
  shot: GeneratedScriptShot | undefined,
  script: GeneratedScript | undefined,
): string | undefined {
  const draft = normalizeVideoPromptLayout(prompt)
  if (!script || !shot?.timelineSegments?.length || shot.finalPromptSource === 'user') return draft
  if (hasSpreadsheetTimelineEvidence(shot)) return undefined
  // Saved prompts have mentions, but no handoffs to the neighbouring shots.
  const refs = resolveScriptShotFinalPromptMentionRefs(script, shot)
  const withMentions = (text: string) => ensureVideoPromptAssetMentions(normalizeVideoPromptLayout(text), refs, script)
  const composed = [script, undefined].map((source) => withMentions(composeVisibleGeneratedScriptShotPromptFromFields(shot, source)))
  return composed.includes(withMentions(draft)) ? undefined : draft
}

function composePayload(
  input: VideoPromptOptimizationInput,
  shot: GeneratedScriptShot | undefined,
  filmed: GeneratedScriptShot | undefined,
  ranges: VideoPromptTimelineRange[],
) {
  const { sourceScript: script, sourceInstruction, aspectRatio, generateAudio, generationContract, locale = 'zh' } = input
  const durationSeconds = filmed === shot ? input.durationSeconds : filmed?.durationSeconds
  const position = script && shot ? script.shots.indexOf(shot) : -1
  const links = script && shot ? findGeneratedScriptShotLinks(script, shot.id) : undefined
  const tellLink = (link: GeneratedScriptShotLink | undefined) =>
    compactOptimizationShotLink(link && script && changesPlace(link, script) ? withoutHeldState(link) : link)
  const currentShot = script && filmed && compactOptimizationShot(filmed, script, locale)
  const neighbour = (offset: number) => compactOptimizationAdjacentShot(shot && script?.shots[position + offset], locale)
  return {
    currentUserPrompt: compactOptimizationCurrentUserPrompt(input.prompt, shot, script),
    outputLanguage: locale,
    sourceInstruction: sourceInstruction?.trim(),
    sourceText: compactOptimizationSourceText(input.sourceText, Boolean(script)),
    runtime: { durationSeconds, aspectRatio, generateAudio, generationContract },
    story: script && {
      title: script.title,
      genre: script.genre,
      tone: script.tone,
      storyContext: script.storyContext,
      summary: script.summary,
      directorBible: compactOptimizationDirectorBible(script),
      ...compactOptimizationStoryAssets(shot && currentShot ? callAsTold(script, shot, currentShot) : script, shot),
      shotOutline: compactOptimizationShotOutline(script, position),
    },
    previousShot: neighbour(-1),
    incomingShotLink: tellLink(links?.incoming),
    currentShot,
    timelineContract: composeTimelineContract(input, filmed, ranges),
    outgoingShotLink: tellLink(links?.outgoing),
    nextShot: neighbour(1),
    resolvedPromptContext: compactOptimizationPromptContext(input.promptContext, Boolean(shot?.timelineSegments?.length)),
    references: input.references,
  }
}

/** With the names that the unit has for other looks of those whom it shows: who is Mother in blue may be called so in white, too. */
function callAsTold(script: GeneratedScript, shot: GeneratedScriptShot, unit: object): GeneratedScript {
  // What the shot before leaves may be of another look: the old man who tells of the boy.
  const told = JSON.stringify(unit, (field, value) => (field === 'continuityIn' ? undefined : value)).replaceAll(String.raw`\n`, ' ')
  const shown = getScriptAssetCandidates(scriptOfShot(script, shot)).filter(({ id }) => shot.referencedAssetIds.includes(id))
  const namesOf = new Map(shown.map((asset) => [asset.id, [asset.persona ?? '', ...listMentionableNames(asset)]]))
  const call = (asset: GeneratedScriptAsset) => {
    const { id, name, aliases = [] } = asset
    const others = namesOf.get(id)?.filter((other) => !holdsAssetName(name, other) && holdsAssetName(told, other)) ?? []
    return { ...asset, aliases: [...aliases, ...others] }
  }
  return { ...script, characters: script.characters.map(call), scenes: script.scenes.map(call), props: script.props.map(call) }
}

/** Or the time of day. Units tell neither of their last row. */
function changesPlace({ fromShotId, toShotId }: GeneratedScriptShotLink, { shots, editorialShots = [] }: GeneratedScript): boolean {
  const locate = (id: string, side: 0 | -1) => {
    const unit = shots.find((shot) => shot.id === id)
    const rowId = unit?.timelineSegments?.at(side)?.sourceShotId
    return normalizeMentionText((editorialShots.find((row) => row.id === rowId) ?? unit)?.directorPlan?.sceneLocation)
  }
  const [from, to] = [locate(fromShotId, -1), locate(toShotId, 0)]
  return from !== '' && to !== '' && from !== to
}

function composeTimelineContract(
  { prompt, locale = 'zh' }: VideoPromptOptimizationInput,
  shot: GeneratedScriptShot | undefined,
  ranges: VideoPromptTimelineRange[],
) {
  const segments = shot?.timelineSegments
  const perCut = segments && {
    cameraMeasuresPerCut: segments.map(({ startSeconds, endSeconds, cameraMotion }) => ({
      startSeconds,
      endSeconds,
      measures: timelineCameraMeasures(cameraMotion),
    })),
    lockedFocusPerCut: segments.flatMap(({ startSeconds, endSeconds, cameraMotion }) => {
      const target = resolveTimelineCameraFocusLock(cameraMotion)
      return target ? [{ startSeconds, endSeconds, target }] : []
    }),
  }
  if (!shot || !segments?.length) return { kind: 'single_camera_pacing', ranges, ...perCut }
  const draft = normalizeVideoPromptLayout(prompt)
  return {
    kind: 'editorial_cuts',
    ranges,
    requiredFieldsPerCut: VIDEO_TIMELINE_FIELDS.map((field) => field[locale]),
    requiredCameraMovementParts: VIDEO_TIMELINE_MOTION_PARTS.map((part) => part[locale]),
    cameraSetupsPerCut: 1,
    ...perCut,
    draftIssuesToRepair: validateVideoPromptTimeline(segments.length < 2 ? endWithClip(draft, shot.durationSeconds) : draft, shot),
  }
}
