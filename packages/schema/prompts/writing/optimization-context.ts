import { splitSentences } from '../../clauses'
import { resolveGeneratedScriptDirectorBible } from '../../production/director-bible'
import { type DirectorPlan, resolveGeneratedScriptShotDirectorPlan } from '../../production/director-plan'
import { compactPerformanceSummary } from '../../production/performance-summary'
import { readFormerPlace } from '../../production/shots/former-place'
import { withoutReviewRequests } from '../../production/shots/shot-link-fallback'
import type { GeneratedScriptShotLink } from '../../production/shots/shot-link-record'
import { nameShotSize } from '../../production/shots/shot-size'
import { tellAgeOfLight } from '../../production/shots/times-of-day'
import { estimateSpeechSeconds } from '../../production/voices/speech-estimate'
import { resolveSpeechDelivery } from '../../production/voices/speech-mode'
import { toText } from '../../record-reading'
import type { TextLanguage } from '../../text-language'
import {
  type GeneratedScript,
  type GeneratedScriptAsset,
  type GeneratedScriptMentionRef,
  type GeneratedScriptShot,
  type GeneratedScriptTimelineSegment,
  pickShotContent,
} from '../../production/generated-script'
import type { SpreadsheetSource } from '../../production/spreadsheet-source'
import { endTimedText } from '../timeline/timed-video-prompt'
import { pickClipPlan, pickOwnPlan } from './clip-plan'
import type { VideoPromptContext } from '../video/video-prompt-context'
import { truncateVideoPromptPreservingEnds } from '../video/video-prompt-length'

/**
 * The production context of a prompt's optimisation, cut down to what the current unit needs. What its cuts carry isn't
 * told a second time for the whole unit.
 */

const OUTLINE_TEXT_LENGTH = 300
/** Once a story is a script, the script's shots carry its plot. */
const SCRIPTED_STORY_LENGTH = 4000
const STORY_LENGTH = 50_000

export function hasSpreadsheetTimelineEvidence({ timelineSegments }: GeneratedScriptShot): boolean {
  return timelineSegments?.some(({ spreadsheetSource }) => spreadsheetSource) ?? false
}

export function compactOptimizationShot(shot: GeneratedScriptShot, script: GeneratedScript, language: TextLanguage): object {
  const grouped = Boolean(shot.timelineSegments?.length)
  const unlessSheet = <T>(value: T) => (hasSpreadsheetTimelineEvidence(shot) ? undefined : value)
  return {
    id: shot.id,
    index: shot.index,
    durationSeconds: shot.durationSeconds,
    ...(!grouped && {
      ...tellShotContent(shot, language),
      ...tellAgeOfLight(shot),
      writtenFor: readFormerPlace(shot),
      ...tellPaceOfLine(shot),
    }),
    visualDescription: unlessSheet(shot.visualDescription),
    timelineSegments: shot.timelineSegments?.map((segment) => compactOptimizationTimelineSegment(segment, script, language)),
    sourceEvidence: unlessSheet(shot.sourceEvidence),
    spreadsheetSource: unlessSheet(compactOptimizationSpreadsheetSource(shot.spreadsheetSource)),
    directorPlan: grouped
      ? withoutAngleOfRow(compactOptimizationGroupedDirectorPlan(shot), shot, script)
      : endWithCut(resolveGeneratedScriptShotDirectorPlan(shot), shot),
    requiredAssetNames: shot.requiredAssetNames,
    referencedAssetIds: unlessSheet(shot.referencedAssetIds),
    mentionRefs: unlessSheet(compactOptimizationMentionRefs(shot.mentionRefs)),
    finalPromptMentionRefs: unlessSheet(compactOptimizationMentionRefs(shot.finalPromptMentionRefs)),
    generationContract: shot.generationContract,
  }
}

/** Sizes are stored in Chinese, and would be written as they are read. A narrator's line is stored as dialogue where only its label tells of one. */
function tellShotContent(source: GeneratedScriptShot | GeneratedScriptTimelineSegment, language: TextLanguage): object {
  const { shotSize, speechMode, dialogueOrNarration } = source
  return {
    ...pickShotContent(source),
    shotSize: nameShotSize(shotSize, language),
    speechMode: speechMode && resolveSpeechDelivery(speechMode, dialogueOrNarration),
  }
}

/** A cut that was lengthened for its line has no more room than that, though its plan may begin with something else. */
function tellPaceOfLine({ dialogueOrNarration, durationSeconds }: GeneratedScriptShot | GeneratedScriptTimelineSegment) {
  return durationSeconds - estimateSpeechSeconds(dialogueOrNarration) < 0.5 ? { lineFillsCut: true } : {}
}

function compactOptimizationTimelineSegment(
  segment: GeneratedScriptTimelineSegment,
  script: GeneratedScript,
  language: TextLanguage,
): object {
  const source = script.editorialShots?.find(({ id }) => id === segment.sourceShotId)
  return {
    sourceShotIndex: segment.sourceShotIndex,
    sourceRowNumber: segment.sourceRowNumber,
    startSeconds: segment.startSeconds,
    endSeconds: segment.endSeconds,
    durationSeconds: segment.durationSeconds,
    viewpointType: segment.viewpointType,
    viewpointCharacterName: segment.viewpointCharacterName,
    visualMode: segment.visualMode,
    visualDescription: segment.visualDescription,
    cameraAngle: segment.cameraAngle,
    cameraMotion: segment.cameraMotion,
    directorPlan: endWithCut(segment.directorPlan ?? (source && resolveGeneratedScriptShotDirectorPlan(source)), segment),
    acceptanceCriteria: segment.acceptanceCriteria ?? source?.acceptanceCriteria,
    lightingMood: segment.lightingMood,
    ...tellAgeOfLight(segment),
    writtenFor: readFormerPlace(segment),
    performance: segment.performance,
    dialogueOrNarration: segment.dialogueOrNarration,
    speechMode: segment.speechMode,
    speakerName: segment.speakerName,
    ...tellShotContent(segment, language),
    ...tellPaceOfLine(segment),
    transitionIn: segment.transitionIn,
    continuityIn: segment.continuityIn,
    continuityOut: segment.continuityOut,
    requiredAssetNames: segment.requiredAssetNames,
    sourceEvidence: segment.sourceEvidence,
    spreadsheetSource: compactOptimizationSpreadsheetSource(segment.spreadsheetSource),
  }
}

export function compactOptimizationAdjacentShot(shot: GeneratedScriptShot | undefined, language: TextLanguage): object | undefined {
  return (
    shot && {
      id: shot.id,
      index: shot.index,
      durationSeconds: shot.durationSeconds,
      ...tellShotContent(shot, language),
      requiredAssetNames: shot.requiredAssetNames,
    }
  )
}

function compactOptimizationSpreadsheetSource(source: SpreadsheetSource | undefined): object | undefined {
  return (
    source && {
      rowNumber: source.rowNumber,
      cells: source.cells.map(({ header, value, mappedField }) => ({ header, value, mappedField })),
    }
  )
}

function endWithCut<Plan extends Partial<DirectorPlan> | undefined>(plan: Plan, { durationSeconds }: { durationSeconds: number }): Plan {
  return plan?.actionProgression ? { ...plan, actionProgression: endTimedText(plan.actionProgression, durationSeconds) } : plan
}

/** What a request tells of a clip as a whole. Whatever its plan says beyond its shots' is part of it. */
export function compactOptimizationGroupedDirectorPlan(clip: GeneratedScriptShot): Partial<DirectorPlan> {
  const plan = pickClipPlan(clip)
  return { ...plan, sceneBeat: compactOptimizationOutlineText(plan.sceneBeat), ...pickOwnPlan(clip) }
}

/** A grouping may have chosen another angle for the first row than the storyboard, whose angle the clip has kept. */
function withoutAngleOfRow(plan: Partial<DirectorPlan>, clip: GeneratedScriptShot, { editorialShots }: GeneratedScript) {
  const row = editorialShots?.find(({ id }) => id === clip.timelineSegments?.[0]?.sourceShotId)
  return plan.cameraAngle === toText(row?.directorPlan?.cameraAngle) ? { ...plan, cameraAngle: undefined } : plan
}

export function compactOptimizationShotLink(link: GeneratedScriptShotLink | undefined): object | undefined {
  if (!link) return undefined
  const { id: _id, fromShotId: _from, toShotId: _to, status: _status, ...told } = withoutReviewRequests(link)
  return Object.fromEntries(Object.entries(told).filter(([, value]) => value !== ''))
}

function compactOptimizationMentionRefs(refs: readonly GeneratedScriptMentionRef[] | undefined): object[] | undefined {
  return refs?.map(({ label, source, kind }) => ({ label, source, kind }))
}

/** The assets that the unit names, references or mentions; all of them without a unit, and all places while it may play in any. */
export function compactOptimizationStoryAssets(script: GeneratedScript, shot: GeneratedScriptShot | undefined) {
  const segments = shot?.timelineSegments ?? []
  const mentions = [...(shot?.mentionRefs ?? []), ...(shot?.finalPromptMentionRefs ?? [])]
  const names = new Set(
    [...[shot, ...segments].flatMap((item) => item?.requiredAssetNames ?? []), ...mentions.map(({ label }) => label)]
      .map(toText)
      .filter(Boolean),
  )
  const ids = new Set([shot, ...segments].flatMap((item) => item?.referencedAssetIds ?? []))
  const isNeeded = (asset: GeneratedScriptAsset) =>
    !shot || ids.has(asset.id) || [asset.name, ...listOtherNames(asset)].some((candidate) => names.has(toText(candidate)))
  const compact = (assets: readonly GeneratedScriptAsset[]) => assets.filter(isNeeded).map(compactScriptAsset)
  const mayMove = [shot, ...segments].some((item) => item?.newPlaceNames)
  // Whether a shop is seen from inside or from the street, its picture tells.
  const describe = (scene: GeneratedScriptAsset) => ({
    ...compactScriptAsset(scene),
    picture: compactPerformanceSummary(splitSentences(scene.imagePrompt)[0]),
  })
  const scenes = mayMove ? script.scenes.map(describe) : compact(script.scenes)
  return { characters: compact(script.characters), scenes, props: compact(script.props) }
}

export function compactScriptAsset(asset: GeneratedScriptAsset): object {
  const { name, summary, clothing } = asset
  return { name, aliases: listOtherNames(asset), summary, clothing }
}

/** The shots still call a renamed asset by the name that the script gave it. */
function listOtherNames({ name, proposedName = '', aliases = [] }: GeneratedScriptAsset): string[] {
  return [...new Set([proposedName, ...aliases])].filter((other) => other && other !== name)
}

/** The looks that the bible locks come with the references. */
export function compactOptimizationDirectorBible(script: GeneratedScript): object {
  const bible = resolveGeneratedScriptDirectorBible(script)
  return { ...bible, visualStyle: undefined, identityLock: undefined, sceneLock: undefined, propLock: undefined }
}

/** Five shots around the current one, or the first five. */
export function compactOptimizationShotOutline({ shots }: GeneratedScript, position: number): object {
  return {
    totalShotCount: shots.length,
    currentShotPosition: position < 0 ? undefined : position + 1,
    nearbyShots: shots.slice(Math.max(position - 2, 0), Math.max(position + 3, 5)).map((shot) => {
      const { sceneBeat, dramaticPurpose } = resolveGeneratedScriptShotDirectorPlan(shot)
      return {
        index: shot.index,
        sceneBeat: compactOptimizationOutlineText(sceneBeat),
        dramaticPurpose: compactOptimizationOutlineText(dramaticPurpose),
      }
    }),
  }
}

function compactOptimizationOutlineText(text: string): string {
  return truncateVideoPromptPreservingEnds(text, OUTLINE_TEXT_LENGTH)
}

export function compactOptimizationSourceText(text: string | undefined, hasScript: boolean): string | undefined {
  return truncateVideoPromptPreservingEnds(text, hasScript ? SCRIPTED_STORY_LENGTH : STORY_LENGTH) || undefined
}

export function compactOptimizationPromptContext(context: VideoPromptContext | undefined, grouped: boolean): object | undefined {
  if (!context) return undefined
  if (!grouped) return { ...context, stylePrompt: undefined, styleNegativePrompt: undefined }
  const { storyTitle, genre, tone, storySetting, storyConstraints } = context
  return { storyTitle, genre, tone, storySetting, storyConstraints }
}
