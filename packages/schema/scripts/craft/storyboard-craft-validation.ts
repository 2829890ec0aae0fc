import { toText } from '../../record-reading'
import type { TextLanguage } from '../../text-language'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { countVisibleCharacters, countWords, estimateDialogueReadingSeconds, hasMovingCamera } from './shot-duration-estimates'
import { hasMechanicalDurations, LONG_DIALOGUE_SECONDS, LONG_GENERATION_SECONDS } from './storyboard-craft'
import { detectScriptStoryboardLanguage, findEnglishTechnicalTerm, type StoryboardLanguageInput } from './storyboard-language'
import { hasCompleteTimedActionProgression } from './timed-action'

export type StoryboardCraftIssueCode =
  | 'mechanical_generation_duration'
  | 'missing_editorial_duration'
  | 'editorial_duration_out_of_range'
  | 'unstructured_action_progression'
  | 'overlong_generation_unit'
  | 'abstract_dramatic_purpose'
  | 'missing_acceptance_criteria'
  | 'missing_info_payload'
  | 'missing_prop_state'
  | 'abstract_lighting_mood'
  | 'lighting_mood_overloaded'
  | 'outdoor_window_light'
  | 'english_technical_leak'
  | 'single_info_overload_risk'
  | 'camera_motion_overuse'

export interface StoryboardCraftIssue {
  code: StoryboardCraftIssueCode
  severity: 'error' | 'warning'
  message: string
  /** Absent on what concerns the whole storyboard, as are the two below. */
  shotId?: string
  shotIndex?: number
  field?: string
}

/** One finding about a shot: its code, the field at fault and what the message says after the shot's number. */
type ShotFinding = [code: StoryboardCraftIssueCode, field: string, text: string, severity?: 'error']

const ABSTRACT_OPENING = /^(?:让观众|建立|明确|体现|表现|传达|营造)/u
const ABSTRACT_PURPOSE_PATTERN = /让观众|建立|明确|体现|表现|传达|同时看见|真实期待|身份尺度|公共尺度|主题|压迫感|电影感|氛围感/u
const CONCRETE_ACTION = /停住|挂上|取下|递给|接过|摔倒|冲向|顶住|扶正|下沉|抬起|转身|开口|回答|拦住|让路|摸|垫住/u

const LIGHTING_OR_COLOR_CUE_PATTERN =
  /[光影明暗冷暖白黑灰蓝青绿黄金橙红紫灯火烛日月雾烟]|色调|色温|饱和|闪烁|辉光|轮廓|剪影|反射|倒影|霓虹|shadow|light|dark|cool|warm|blue|green|amber|gold|red|purple|palette|saturat|glow|flicker|silhouette|reflection/i
const OUTDOOR_SCENE_PATTERN = /广场|坡巷|街道|街口|巷|门外|城门|北门|外景|旷野|河边|桥|石阶|院坝|田野|山道|码头/u
const WINDOW_LIGHT_PATTERN = /window\s*light|窗光|室内窗/i

/** Where a storyboard breaks the rules of the craft. */
export function validateStoryboardCraft(script: GeneratedScript, input?: StoryboardLanguageInput): StoryboardCraftIssue[] {
  const { shots } = script
  const language = detectScriptStoryboardLanguage(input ?? { sourceText: script.summary, prompt: script.title })
  const issues: StoryboardCraftIssue[] = []
  if (hasMechanicalDurations(shots)) {
    issues.push({
      code: 'mechanical_generation_duration',
      severity: 'warning',
      message: `All ${shots.length} shots use the same generation duration (${shots[0]?.durationSeconds}s); generation length should vary by action density.`,
    })
  }
  for (const shot of shots) {
    for (const [code, field, text, severity = 'warning'] of listShotFindings(shot, language)) {
      issues.push({ code, severity, message: `Shot ${shot.index} ${text}`, shotId: shot.id, shotIndex: shot.index, field })
    }
  }
  const movingCount = shots.filter(hasMovingCamera).length
  if (shots.length >= 6 && movingCount > 0.75 * shots.length) {
    issues.push({
      code: 'camera_motion_overuse',
      severity: 'warning',
      message: `${movingCount}/${shots.length} shots use camera movement; default should be locked camera unless motion is story-required.`,
    })
  }
  return issues
}

/** A purpose that no frame could prove. */
export function isAbstractDramaticPurpose(purpose: string | null | undefined): boolean {
  const text = toText(purpose)
  return text === '' || ABSTRACT_OPENING.test(text) || (ABSTRACT_PURPOSE_PATTERN.test(text) && !CONCRETE_ACTION.test(text))
}

function listEnglishStoryboardTechnicalLeaks(
  fields: readonly { field: string; value?: string | null }[],
): { field: string; sample: string }[] {
  return fields.flatMap(({ field, value }) => {
    const sample = findEnglishTechnicalTerm(value)
    return sample ? [{ field, sample }] : []
  })
}

function countClauses(text: string | null | undefined): number {
  return toText(text)
    .split(/[，,；;]/u)
    .filter((clause) => clause.trim() !== '').length
}

function listShotFindings(shot: GeneratedScriptShot, language: TextLanguage): ShotFinding[] {
  const plan = shot.directorPlan
  const lightingMood = toText(shot.lightingMood)
  const findings: ShotFinding[] = []
  const check = (isBroken: boolean, ...finding: ShotFinding) => isBroken && findings.push(finding)

  findings.push(...listDurationFindings(shot))
  check(
    isAbstractDramaticPurpose(plan?.dramaticPurpose),
    'abstract_dramatic_purpose',
    'dramaticPurpose',
    'dramaticPurpose is abstract and not screenshot-provable.',
  )
  check(
    toText(shot.acceptanceCriteria) === '',
    'missing_acceptance_criteria',
    'acceptanceCriteria',
    'has no acceptanceCriteria pass/fail sentence.',
  )
  check(toText(plan?.infoPayload) === '', 'missing_info_payload', 'infoPayload', 'is missing a single primary infoPayload.')
  check(
    toText(plan?.propState?.initial) === '' && toText(plan?.propContinuity) === '',
    'missing_prop_state',
    'propState',
    'is missing prop state (initial/change/final/forbidden).',
  )
  check(
    !LIGHTING_OR_COLOR_CUE_PATTERN.test(lightingMood),
    'abstract_lighting_mood',
    'lightingMood',
    'lightingMood is missing a readable color or visible lighting cue.',
  )
  check(
    language === 'zh' ? countVisibleCharacters(lightingMood) > 72 : countWords(lightingMood) > 36,
    'lighting_mood_overloaded',
    'lightingMood',
    'lightingMood is too long for a director-facing storyboard summary.',
  )
  check(
    WINDOW_LIGHT_PATTERN.test(lightingMood) &&
      OUTDOOR_SCENE_PATTERN.test([toText(plan?.sceneLocation), toText(shot.visualDescription), lightingMood].join(' ')),
    'outdoor_window_light',
    'lightingMood',
    'uses window/interior light language for an outdoor-looking scene.',
  )
  // A Japanese storyboard has its camera in English.
  if (language === 'zh' && !/\p{Script=Hiragana}/u.test(shot.visualDescription)) {
    const leaks = listEnglishStoryboardTechnicalLeaks([
      { field: 'visualDescription', value: shot.visualDescription },
      { field: 'lightingMood', value: lightingMood },
      { field: 'cameraMotion', value: shot.cameraMotion },
      { field: 'cameraAngle', value: plan?.cameraAngle },
    ])
    for (const { field, sample } of leaks) {
      findings.push(['english_technical_leak', field, `${field} still contains English technical term "${sample}".`, 'error'])
    }
  }
  check(
    /同时|以及|并且/u.test(toText(plan?.dramaticPurpose)) || countClauses(shot.visualDescription) >= 10,
    'single_info_overload_risk',
    'visualDescription',
    'may pack more than one primary story payload.',
  )
  return findings
}

function listDurationFindings(shot: GeneratedScriptShot): ShotFinding[] {
  const { durationSeconds, editorialDurationSeconds } = shot
  const findings: ShotFinding[] = []
  if (editorialDurationSeconds === undefined || !Number.isFinite(editorialDurationSeconds)) {
    findings.push(['missing_editorial_duration', 'editorialDurationSeconds', 'is missing editorialDurationSeconds (finished-cut length).'])
  } else if (editorialDurationSeconds < 1 || editorialDurationSeconds > durationSeconds) {
    findings.push([
      'editorial_duration_out_of_range',
      'editorialDurationSeconds',
      `editorial duration must be between 1s and generation duration (${durationSeconds}s).`,
      'error',
    ])
  }
  if (shot.timelineSegments?.length) return findings
  if (!hasCompleteTimedActionProgression(toText(shot.directorPlan?.actionProgression), durationSeconds)) {
    findings.push([
      'unstructured_action_progression',
      'actionProgression',
      `actionProgression must contain 3-5 contiguous ranges covering 0-${durationSeconds}s.`,
      'error',
    ])
  }
  if (durationSeconds >= LONG_GENERATION_SECONDS && estimateDialogueReadingSeconds(shot.dialogueOrNarration) <= LONG_DIALOGUE_SECONDS) {
    findings.push([
      'overlong_generation_unit',
      'durationSeconds',
      `uses ${durationSeconds}s without dialogue evidence for an exceptional long generation unit.`,
    ])
  }
  return findings
}
