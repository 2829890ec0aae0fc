import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import type { JsonRecord } from '../../record-reading'
import { deriveScriptShotReferencedAssetIds } from '../../scripts/mentions/referenced-assets'
import type { CanvasDocument } from '../canvas-document'
import { findVideoSourceShot } from './source-shot'

/** A fault of the storytelling between two shots. A run reports it and goes on. */
export interface ShotSeamIssue {
  code: 'unfinished_action_without_handoff' | 'unmotivated_time_of_day_jump'
  severity: 'error'
  shotIndex: number
  message: string
}

const UNFINISHED =
  /正要|即将|将要|刚开始|尚未|还未|未完成|没有完成|仍在途中|半途|动作未收束|准备(?:冲|跑|走|离开|进入|打开|关闭|拿|接|递|推|拉|跳|起身|转身)|\b(?:(?:about|prepares?|preparing|starts?|begins?) to|not yet|mid-action|unfinished|before completing)\b/i
const DAY = /\b(?:day|daytime|daylight|morning|afternoon)\b|白天|日间|清晨|晨光|上午|午后|阳光/i
const NIGHT = /\b(?:night|moon|moonlight|midnight|evening)\b|夜|月光|晚间/i
const TIME_PASSES = /\b(?:later|next day|time passes|night falls|dawn breaks)\b|数小时后|稍后|次日|翌日|时间流逝|入夜|天亮|转场/i

export function findUnfinishedActionHandoffs(script: GeneratedScript): ShotSeamIssue[] {
  const handsOver = ({ id }: GeneratedScriptShot) =>
    script.shotLinks?.find(({ fromShotId }) => fromShotId === id)?.referenceMode === 'previous_last_frame'
  return script.shots
    .filter((shot) => hasExplicitlyUnfinishedClosingState(shot) && !handsOver(shot))
    .map(({ index }) => ({
      code: 'unfinished_action_without_handoff',
      severity: 'error',
      shotIndex: index,
      message: `Shot ${index} ends before its action completes but has no previous-last-frame handoff to the next shot.`,
    }))
}

export function findUnmotivatedTimeOfDayTransitions(script: GeneratedScript): ShotSeamIssue[] {
  return script.shots.flatMap((current, position): ShotSeamIssue | [] => {
    const next = script.shots[position + 1]
    if (!next) return []
    const [from, to] = [resolveShotTimeOfDay(current), resolveShotTimeOfDay(next)]
    if (!from || !to || from === to || !shotsShareScene(script, current, next) || hasExplicitTimeTransition(current, next)) return []
    return {
      code: 'unmotivated_time_of_day_jump',
      severity: 'error',
      shotIndex: next.index,
      message: `Shot ${current.index} and Shot ${next.index} keep the same scene but jump from ${from} to ${to} without an explicit time transition.`,
    }
  })
}

const issueOfSourceShot =
  (findIssues: (script: GeneratedScript) => ShotSeamIssue[]) =>
  (data: JsonRecord, document: Pick<CanvasDocument, 'windows'>): ShotSeamIssue | undefined => {
    const source = findVideoSourceShot(data, document)
    return source && findIssues(source.script).find(({ shotIndex }) => shotIndex === source.shot.index)
  }

export const resolveVideoActionHandoffIssue = issueOfSourceShot(findUnfinishedActionHandoffs)
export const resolveVideoTimeOfDayContinuityIssue = issueOfSourceShot(findUnmotivatedTimeOfDayTransitions)

const join = (...texts: (string | undefined)[]) => texts.filter(Boolean).join(' ')

function closingText({ directorPlan, generationContract }: GeneratedScriptShot): string {
  return join(directorPlan?.closingFrame, generationContract?.continuity?.outgoingState)
}

function openingText({ visualDescription, finalPrompt, directorPlan, generationContract }: GeneratedScriptShot): string {
  return join(
    visualDescription,
    finalPrompt,
    directorPlan?.sceneBeat,
    directorPlan?.openingFrame,
    generationContract?.continuity?.incomingState,
  )
}

function hasExplicitlyUnfinishedClosingState(shot: GeneratedScriptShot): boolean {
  return UNFINISHED.test(join(closingText(shot), shot.directorPlan?.lastFrameState))
}

function resolveShotTimeOfDay(shot: GeneratedScriptShot): 'day' | 'night' | undefined {
  const text = join(openingText(shot), shot.lightingMood, closingText(shot))
  const isDay = DAY.test(text)
  if (isDay === NIGHT.test(text)) return undefined
  return isDay ? 'day' : 'night'
}

function hasExplicitTimeTransition(current: GeneratedScriptShot, next: GeneratedScriptShot): boolean {
  return TIME_PASSES.test(join(closingText(current), openingText(next)))
}

function shotsShareScene(script: GeneratedScript, one: GeneratedScriptShot, other: GeneratedScriptShot): boolean {
  const [ones, others] = [deriveScriptShotReferencedAssetIds(script, one), deriveScriptShotReferencedAssetIds(script, other)]
  if (script.scenes.some(({ id }) => ones.includes(id) && others.includes(id))) return true
  const place = ({ directorPlan }: GeneratedScriptShot) => (directorPlan?.sceneLocation ?? '').toLowerCase().replace(/[\s\p{P}\p{S}]/gu, '')
  return place(one) !== '' && place(one) === place(other)
}
