import { isEqual } from '../../is-equal'
import { type DirectorPlan, resolveGeneratedScriptShotDirectorPlan } from '../../production/director-plan'
import type { GeneratedScriptShot, GeneratedScriptTimelineSegment } from '../../production/generated-script'
import { expandGeneratedScriptGenerationUnit } from '../../production/shots/editorial-shots'
import { toText, toTexts } from '../../record-reading'
import { readTextLanguage, readWrittenLanguage } from '../../text-language'
import { holdsAssetName } from '../mentions/asset-name-search'
import { formatSegmentRange, joinClauses, uniqueClauses } from './segment-summary'

// A clip of several shots has a director's plan of its own. It says what theirs say, until the user writes something else there.

/** The rows that a clip covers are numbered anew when an earlier one is added or deleted. All other numbers are the user's. */
const COVERED_ROWS = /(覆盖原分镜第|Covers storyboard rows|もとのショット) \d+-\d+/g
const PHYSICAL_CONSTRAINT_COUNT = 12

interface PlannedShot extends Pick<GeneratedScriptShot, 'index' | 'visualDescription'> {
  directorPlan: DirectorPlan
}

/** The plan of a clip that plays the shots in these segments. */
export function mergeDirectorPlans(
  shots: readonly PlannedShot[],
  segments: readonly Pick<GeneratedScriptTimelineSegment, 'startSeconds' | 'endSeconds'>[],
): Partial<DirectorPlan> {
  const visible = shots.map((shot) => shot.visualDescription).join('')
  const [language, writtenLanguage] = [readTextLanguage(visible), readWrittenLanguage(visible)]
  const plans = shots.map((shot) => shot.directorPlan)
  const joinDistinct = (read: (plan: DirectorPlan) => string) => uniqueClauses(plans.map(read), writtenLanguage === 'zh' ? 'zh' : 'en')
  const actions = shots.map(({ directorPlan, visualDescription }) => toText(directorPlan.actionProgression) || toText(visualDescription))
  const rows = `${shots[0]?.index}-${shots.at(-1)?.index}`
  const position = { zh: `覆盖原分镜第 ${rows} 镜：`, en: `Covers storyboard rows ${rows}: `, ja: `もとのショット ${rows}：` }[
    writtenLanguage
  ]
  return {
    ...plans[0],
    sceneBeat: position + joinDistinct((plan) => plan.sceneBeat),
    dramaticPurpose: joinDistinct((plan) => plan.dramaticPurpose),
    infoPayload: undefined,
    blocking: joinDistinct((plan) => plan.blocking),
    actionProgression: joinClauses(
      actions.flatMap((action, at) => (action ? `${formatSegmentRange(segments[at]!, language)} ${action}` : [])),
      language,
    ),
    closingFrame: plans.at(-1)?.closingFrame,
    lastFrameState: plans.at(-1)?.lastFrameState,
    propContinuity: joinDistinct((plan) => plan.propContinuity),
    propState: undefined,
    physicalConstraints: toTexts(plans.flatMap((plan) => plan.physicalConstraints)).slice(0, PHYSICAL_CONSTRAINT_COUNT),
    generationMode: 'multi_reference',
    // Told anew by the unit's own two transitions.
    transitionIntent: '',
  }
}

/** The plan of a row without what it tells of those whom only the former words of its picture named. Where it plays stays. */
export function readPresentPlan({
  directorPlan: plan,
  formerAssetNames: former,
}: Pick<GeneratedScriptShot, 'directorPlan' | 'formerAssetNames'>): Partial<DirectorPlan> | undefined {
  if (!plan || !former) return plan
  const isPresent = (told: unknown) => !former.some((name) => holdsAssetName(JSON.stringify(told) ?? '', name))
  return Object.fromEntries(Object.entries(plan).filter(([field, told]) => field === 'sceneLocation' || isPresent(told)))
}

export const withoutCoveredRows = (text: string): string => text.replace(COVERED_ROWS, '$1')

/** What is told of any clip as a whole. Stored hashes stand for these. */
export function pickClipPlan(clip: GeneratedScriptShot) {
  const plan = resolveGeneratedScriptShotDirectorPlan(clip)
  const { sceneBeat, openingFrame, closingFrame, firstFrameState, lastFrameState } = plan
  const { physicalConstraints, generationMode, transitionIntent } = plan
  return {
    ...{ sceneBeat, openingFrame, closingFrame, firstFrameState, lastFrameState },
    ...{ physicalConstraints, generationMode, transitionIntent },
  }
}

/** What the plan of a clip of several shots says beyond theirs. */
export function pickOwnPlan(clip: GeneratedScriptShot): Partial<DirectorPlan> {
  const { timelineSegments: segments = [] } = clip
  if (segments.length < 2) return {}
  const rows = expandGeneratedScriptGenerationUnit(clip)
  const shots = rows.map((row) => ({ ...row, directorPlan: resolveGeneratedScriptShotDirectorPlan(row) }))
  // What nobody has planned is told from the clip's other texts, and may be stored since.
  const others = [mergeDirectorPlans(shots, segments), undefined].map((directorPlan) =>
    resolveGeneratedScriptShotDirectorPlan({ ...clip, directorPlan }),
  )
  const plan = resolveGeneratedScriptShotDirectorPlan(clip)
  const isOwn = (field: keyof DirectorPlan) => {
    const [texts = [], ...known] = [plan, ...others].map((told) => listPlanTexts(told[field]).map(withoutCoveredRows))
    return texts.some(Boolean) && !known.some((told) => isEqual(texts, told))
  }
  return Object.fromEntries(Object.entries(plan).filter(([field]) => isOwn(field as keyof DirectorPlan)))
}

/** Those of one field. */
export const listPlanTexts = (value: DirectorPlan[keyof DirectorPlan]): string[] =>
  typeof value === 'string' ? [value] : Object.values(value ?? {})
