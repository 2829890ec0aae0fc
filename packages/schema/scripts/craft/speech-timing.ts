import { estimateSpeechSeconds } from '../../production/voices/speech-estimate'
import { isPositive, toText } from '../../record-reading'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { roundUpToHalf } from './shot-duration-estimates'
import { lengthenForLine } from '../shots/room-for-lines'
import { EXTENDED_SHOT_DURATION_MODEL_HINT_SECONDS, MAX_MERGED_SHOT_DURATION_SECONDS } from '../shots/shot-merging'
import { preservesRequestedScriptTiming, type StoryboardCraftInput } from './storyboard-craft'
import { stretchTimedActionProgression } from './timed-action'

/** Lengthens the shots of a new storyboard whose lines take longer than they do. The very same script when there is none. */
export function applyGeneratedScriptSpeechTiming(script: GeneratedScript, input: StoryboardCraftInput): GeneratedScript {
  if (preservesRequestedScriptTiming(input) || script.editorialShots?.length) return script
  const requestedCap = input.generationDurationCapSeconds
  const capSeconds = isPositive(requestedCap)
    ? Math.min(requestedCap, MAX_MERGED_SHOT_DURATION_SECONDS)
    : EXTENDED_SHOT_DURATION_MODEL_HINT_SECONDS
  const shots = script.shots.map((shot) => (isOpenToTiming(shot) ? makeRoomForSpeech(shot, capSeconds) : shot))
  return shots.some((shot, position) => shot !== script.shots[position]) ? { ...script, shots } : script
}

/** Nobody has settled the shot's length or worked on it yet. */
function isOpenToTiming(shot: GeneratedScriptShot): boolean {
  return (
    !shot.spreadsheetSource &&
    !shot.timelineSegments?.length &&
    !shot.productionShotId &&
    shot.unitRole !== 'generation_unit' &&
    shot.finalPromptSource !== 'user' &&
    shot.finalPromptStatus === 'pending' &&
    shot.speechMode !== 'none' &&
    shot.generationContract?.audio.speech !== false
  )
}

function makeRoomForSpeech(shot: GeneratedScriptShot, capSeconds: number): GeneratedScriptShot {
  const speechSeconds = estimateSpeechSeconds(shot.dialogueOrNarration)
  const previousSeconds = shot.durationSeconds
  const previousEditorialSeconds = shot.editorialDurationSeconds ?? previousSeconds
  if (!isPositive(speechSeconds) || speechSeconds > capSeconds) return shot
  if (!isPositive(previousSeconds) || !isPositive(previousEditorialSeconds)) return shot
  const neededSeconds = roundUpToHalf(speechSeconds)
  const { durationSeconds, editorialDurationSeconds } = lengthenForLine(previousSeconds, previousEditorialSeconds, neededSeconds)
  if (durationSeconds > capSeconds) return shot
  if (durationSeconds === previousSeconds && editorialDurationSeconds === previousEditorialSeconds) return shot

  const { directorPlan } = shot
  if (toText(directorPlan?.actionProgression) === '') return { ...shot, durationSeconds, editorialDurationSeconds }
  const actionProgression = stretchTimedActionProgression(directorPlan?.actionProgression ?? '', previousSeconds, durationSeconds)
  if (actionProgression === undefined) return shot
  return { ...shot, durationSeconds, editorialDurationSeconds, directorPlan: { ...directorPlan, actionProgression } }
}
