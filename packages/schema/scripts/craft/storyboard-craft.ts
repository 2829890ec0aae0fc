import { splitClauses } from '../../clauses'
import type { DirectorPlan } from '../../production/director-plan'
import { cutText, isRecord, readPresent, toText } from '../../record-reading'
import type { TextLanguage } from '../../text-language'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import {
  clampGenerationSeconds,
  estimateDialogueReadingSeconds,
  estimateEditorialDurationSeconds,
  estimateGenerationDurationSeconds,
} from './shot-duration-estimates'
import { detectScriptStoryboardLanguage, localizeScriptShotLanguageFields, type StoryboardLanguageInput } from './storyboard-language'
import { retimeTimedActionProgression } from './timed-action'

/** What the request that a storyboard answers said about its language and its timing. */
export interface StoryboardCraftInput extends StoryboardLanguageInput {
  cloudTaskId?: string | null
  targetShotDurationSeconds?: number | null
  targetDurationSeconds?: number | null
  responseMode?: string | null
  generationDurationCapSeconds?: number | null
}

export type ShotPropState = NonNullable<DirectorPlan['propState']>

const PROP_STATE_LENGTH = 480
const UNCHANGED = '无'
const PROP_STATE_LABELS = {
  zh: { initial: '初态：', change: '变化：', final: '终态：', forbidden: '禁止：' },
  en: { initial: 'Initial: ', change: 'Change: ', final: 'Final: ', forbidden: 'Forbidden: ' },
}

/** Longer shots need a reason. */
export const LONG_GENERATION_SECONDS = 11
export const LONG_DIALOGUE_SECONDS = 9
const MECHANICAL_SHOT_COUNT = 6

/** Completes a storyboard that a language model wrote, and gives its shots lengths that follow what happens in them. */
export function applyStoryboardCraftPipeline(script: GeneratedScript, input: StoryboardCraftInput): GeneratedScript {
  const language = detectScriptStoryboardLanguage({
    locale: input.locale,
    sourceText: input.sourceText ?? script.summary,
    prompt: input.prompt ?? script.title,
  })
  const shots = script.shots.map((shot) => enrichGeneratedScriptShotCraft(localizeScriptShotLanguageFields(shot, language), language))
  return { ...script, shots: preservesRequestedScriptTiming(input) ? shots : rebalanceMechanicalGenerationDurations(shots) }
}

/** True when the lengths were asked for, or belong to rows that exist already. */
export function preservesRequestedScriptTiming(input: StoryboardCraftInput): boolean {
  const isRequested = (seconds: number | null | undefined) => Number.isFinite(seconds) && Number(seconds) > 0
  return (
    Boolean(input.cloudTaskId) ||
    isRequested(input.targetShotDurationSeconds) ||
    isRequested(input.targetDurationSeconds) ||
    !['', 'text_storyboard_table', 'text_parallel_pipeline'].includes(input.responseMode ?? '')
  )
}

/** Fills what the model left out of a shot from the rest of it. */
function enrichGeneratedScriptShotCraft(shot: GeneratedScriptShot, language: TextLanguage): GeneratedScriptShot {
  const plan = shot.directorPlan
  const propState = normalizeGeneratedScriptShotPropState(plan?.propState, toText(plan?.propContinuity))
  const infoPayload = toText(plan?.infoPayload) || toText(plan?.sceneBeat) || summarizeInfoPayload(shot.visualDescription, language)
  const acceptanceCriteria = toText(shot.acceptanceCriteria) || defaultAcceptanceCriteria(shot, infoPayload, language)
  const { editorialDurationSeconds } = shot
  return {
    ...shot,
    editorialDurationSeconds: Number.isFinite(editorialDurationSeconds)
      ? limitEditorialSeconds(Number(editorialDurationSeconds), shot.durationSeconds)
      : estimateEditorialDurationSeconds(shot),
    acceptanceCriteria: cutText(acceptanceCriteria, 480),
    directorPlan: plan && {
      ...plan,
      infoPayload: cutText(infoPayload, 240),
      firstFrameState: cutText(toText(plan.firstFrameState) || toText(plan.openingFrame), 720),
      lastFrameState: cutText(toText(plan.lastFrameState) || toText(plan.closingFrame), 720),
      propState,
      propContinuity: toText(plan.propContinuity) || formatPropStateContinuity(propState, language),
    },
  }
}

/**
 * Replaces lengths that a model gave without thinking: all the same, or nearly all long. Shots with a timeline or a
 * spreadsheet row of their own keep theirs.
 */
export function rebalanceMechanicalGenerationDurations(shots: GeneratedScriptShot[]): GeneratedScriptShot[] {
  const [first] = shots
  const longCount = shots.filter((shot) => shot.durationSeconds >= LONG_GENERATION_SECONDS).length
  const isOverlong = shots.length >= 3 && longCount >= 0.75 * shots.length
  if (!first || !(isOverlong || hasMechanicalDurations(shots))) return shots
  return shots.map((shot) => {
    if (shot.timelineSegments?.length || shot.spreadsheetSource) return shot
    return rebalanceShot(shot, shot.editorialDurationSeconds ?? first.durationSeconds)
  })
}

export function hasMechanicalDurations(shots: readonly GeneratedScriptShot[]): boolean {
  return shots.length >= MECHANICAL_SHOT_COUNT && shots.every((shot) => shot.durationSeconds === shots[0]?.durationSeconds)
}

/** A prop's state through a shot, under any of the names that models use; without one, its continuity text holds throughout. */
export function normalizeGeneratedScriptShotPropState(value: unknown, fallbackContinuity = ''): ShotPropState | undefined {
  const read = (...keys: string[]) => cutText(toText(readPresent(value, ...keys)), PROP_STATE_LENGTH)
  const initial = read('initial', 'propInitial', 'in')
  const change = read('change', 'propChange', 'delta')
  const final = read('final', 'propFinal', 'out')
  const forbidden = read('forbidden', 'propForbidden', 'ban')
  if (isRecord(value) && (initial || change || final || forbidden)) {
    return { initial, change: change || (initial || final ? UNCHANGED : ''), final: final || initial, forbidden }
  }
  const continuity = cutText(fallbackContinuity, PROP_STATE_LENGTH)
  return continuity ? { initial: continuity, change: UNCHANGED, final: continuity, forbidden: '' } : undefined
}

function formatPropStateContinuity(propState: ShotPropState | undefined, language: TextLanguage): string {
  if (!propState) return ''
  const labels = PROP_STATE_LABELS[language]
  return (['initial', 'change', 'final', 'forbidden'] as const)
    .flatMap((key) => (propState[key] ? [`${labels[key]}${propState[key]}`] : []))
    .join(language === 'zh' ? '；' : '; ')
}

/** The sentence that a finished clip is judged by. */
function defaultAcceptanceCriteria(shot: GeneratedScriptShot, infoPayload: string, language: TextLanguage): string {
  const body = infoPayload || toText(shot.directorPlan?.sceneBeat)
  return language === 'zh'
    ? `验收：画面必须清楚表现「${body || '主动作完整可见'}」；关键道具与角色身份不得漂移。`
    : `Acceptance: the frame must clearly show "${body || 'the primary action'}"; core character/prop identity must not drift.`
}

/** The first thing that a description tells. */
function summarizeInfoPayload(visualDescription: string, language: TextLanguage): string {
  const text = toText(visualDescription)
  return cutText(splitClauses(text)[0] ?? text, language === 'en' ? 120 : 80)
}

function rebalanceShot(shot: GeneratedScriptShot, previousEditorialSeconds: number): GeneratedScriptShot {
  const estimate = estimateGenerationDurationSeconds(shot)
  const hasLongDialogue = estimateDialogueReadingSeconds(shot.dialogueOrNarration) > LONG_DIALOGUE_SECONDS
  const durationSeconds = hasLongDialogue ? clampGenerationSeconds(shot.durationSeconds, estimate) : estimate
  const editorialSeconds = estimateEditorialDurationSeconds({ ...shot, durationSeconds, previousEditorialSeconds })
  const { directorPlan } = shot
  const actionProgression = toText(directorPlan?.actionProgression)
  const language = detectScriptStoryboardLanguage({ sourceText: shot.visualDescription, prompt: actionProgression })
  return {
    ...shot,
    durationSeconds,
    editorialDurationSeconds: limitEditorialSeconds(editorialSeconds, durationSeconds),
    directorPlan: directorPlan && {
      ...directorPlan,
      actionProgression: retimeTimedActionProgression(actionProgression, shot.durationSeconds, durationSeconds, language),
    },
  }
}

function limitEditorialSeconds(seconds: number, generationSeconds: number): number {
  return Math.max(1, Math.min(seconds, generationSeconds))
}
