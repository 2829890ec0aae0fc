import { type DirectorPlan, synchronizeGeneratedScriptShotDirectorPlan } from '../../production/director-plan'
import { normalizeShotSizeValue } from '../../production/shots/shot-size'
import type { ScriptSpeechMode } from '../../production/voices/speech-mode'
import { extractDialogueSpeakerLabels } from '../../production/voices/dialogue'
import { includesNormalized } from '../../prompts/prompt-text'
import { toText, toTexts } from '../../record-reading'
import {
  normalizeSegmentDuration,
  pickTiming,
  resolveGeneratedScriptShotSourceUnitId,
  roundSeconds,
  UNPROMPTED_SHOT,
} from '../../production/shots/editorial-shots'
import { type GeneratedScriptShot, type GeneratedScriptTimelineSegment, mapShotTexts } from '../../production/generated-script'
import type { ShotGroupingSegment } from '../grouping/shot-grouping-plan'

/** What a plan says about one storyboard row. */
export type SegmentAnnotation = Partial<ShotGroupingSegment>

/** Places an editorial shot in the clip of a generation unit. */
export function createTimelineSegment(
  shot: GeneratedScriptShot,
  plan: DirectorPlan,
  annotation: SegmentAnnotation | undefined,
  startSeconds: number,
  endSeconds: number,
): GeneratedScriptTimelineSegment {
  const sound = sourceExcerpt(annotation?.soundContent, shot)
  const ownSound = toText(shot.soundEffect)
  const dialogue = toText(shot.dialogueOrNarration)
  // A line stops being speech only when the plan hears all its words as a sound, or they would get lost.
  const hearsDialogue = sound !== undefined && isWholeLine(sound, dialogue)
  const speechMode = annotation?.speechMode === 'none' && hearsDialogue ? 'none' : readSpeechMode(shot, annotation)
  const cameraAngle = toText(annotation?.cameraAngle) || plan.cameraAngle
  const continuity = shot.generationContract?.continuity
  const { emotionChange: performance, ...texts } = mapShotTexts((field) => toText(shot[field]) || undefined)
  return {
    ...texts,
    performance,
    sourceShotId: shot.id,
    sourceUnitId: resolveGeneratedScriptShotSourceUnitId(shot),
    sourceShotIndex: shot.index,
    sourceRowNumber: shot.spreadsheetSource?.rowNumber,
    startSeconds,
    endSeconds,
    durationSeconds: roundSeconds(endSeconds - startSeconds),
    ...pickTiming(shot),
    viewpointType: annotation?.viewpointType ?? 'objective',
    viewpointCharacterName: toText(annotation?.viewpointCharacterName) || undefined,
    visualMode: annotation?.visualMode ?? 'main',
    visualDescription: toText(shot.visualDescription),
    shotSize: normalizeShotSizeValue(toText(annotation?.shotSize) || toText(shot.shotSize)),
    cameraAngle,
    cameraMotion: toText(annotation?.cameraMotion) || shot.cameraMotion,
    directorPlan: { ...plan, cameraAngle },
    acceptanceCriteria: shot.acceptanceCriteria,
    // Planners copy the spoken words without who says them and how, or the first of several lines.
    dialogueOrNarration: speechMode === 'none' ? undefined : dialogue || sourceExcerpt(annotation?.spokenContent, shot),
    speechMode,
    speakerName: readSpeakerName(dialogue, annotation),
    // A line that nobody speaks is heard all the same.
    soundEffect: toTexts([ownSound, speechMode === 'none' ? (hearsDialogue ? sound : dialogue) : '']).join('\n') || sound,
    transitionIn: annotation?.transitionIn ?? shot.generationContract?.transition.incoming,
    continuityIn: toText(annotation?.continuityCarry) || toText(continuity?.incomingState) || undefined,
    continuityOut: toText(continuity?.outgoingState) || undefined,
    requiredAssetNames: toTexts(shot.requiredAssetNames),
    looksOfScene: shot.looksOfScene,
    formerLooks: shot.formerLooks,
    formerAssetNames: shot.formerAssetNames,
    newPlaceNames: shot.newPlaceNames,
    formerPlace: shot.formerPlace,
    plannedPicture: shot.plannedPicture,
    litFor: shot.litFor,
    referencedAssetIds: toTexts(shot.referencedAssetIds),
    sourceEvidence: toTexts(shot.sourceEvidence),
    spreadsheetSource: shot.spreadsheetSource,
  }
}

/** A generation unit that plays one editorial shot for the whole length of its clip. */
export function attachSingleShotTimeline(shot: GeneratedScriptShot, annotation?: SegmentAnnotation): GeneratedScriptShot {
  const directed = synchronizeGeneratedScriptShotDirectorPlan(shot)
  const clipSeconds = normalizeSegmentDuration(shot.durationSeconds)
  const segment = createTimelineSegment(directed, directed.directorPlan, annotation, 0, clipSeconds)
  const { generationContract } = directed
  return {
    ...directed,
    ...UNPROMPTED_SHOT,
    dialogueOrNarration: segment.dialogueOrNarration,
    speechMode: segment.speechMode,
    soundEffect: segment.soundEffect,
    generationContract: { ...generationContract, audio: { ...generationContract.audio, speech: segment.speechMode !== 'none' } },
    timelineSegments: [segment],
  }
}

/** Whether the dialogue has no other words than these and who says them. */
function isWholeLine(words: string, dialogue: string): boolean {
  const rest = [words, ...extractDialogueSpeakerLabels(dialogue)].reduce((text, part) => text.replace(part, ''), dialogue)
  return rest !== dialogue && !/[\p{L}\p{N}]/u.test(rest.replace(/[(（][^()（）]*[)）]/gu, ''))
}

/** A line that names its speakers knows better than the plan. */
function readSpeakerName(dialogue: string, annotation: SegmentAnnotation | undefined): string | undefined {
  const name = toText(annotation?.speakerName)
  const speakers = extractDialogueSpeakerLabels(dialogue)
  return name && (speakers.length === 0 || speakers.includes(name)) ? name : undefined
}

/** What a planner found in another cell of the row. It can't add any words. */
function sourceExcerpt(candidate: string | undefined, shot: GeneratedScriptShot): string | undefined {
  const excerpt = toText(candidate)
  if (excerpt === '') return undefined
  const cells = shot.spreadsheetSource?.cells.map((cell) => cell.value) ?? []
  const sources = [shot.dialogueOrNarration, shot.soundEffect, ...cells]
  return sources.some((text) => toText(text) && includesNormalized(toText(text), excerpt)) ? excerpt : undefined
}

function readSpeechMode(shot: GeneratedScriptShot, annotation: SegmentAnnotation | undefined): ScriptSpeechMode {
  const planned = annotation?.speechMode
  return planned && planned !== 'none' ? planned : (shot.speechMode ?? 'none')
}
