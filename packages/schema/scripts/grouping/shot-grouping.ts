import { normalizeShotGenerationContract } from '../../production/shots/shot-generation-contract'
import { reconcileGeneratedScriptShotLinks } from '../../production/shots/shot-links'
import { nameShotSize } from '../../production/shots/shot-size'
import type { TextLanguage } from '../../text-language'
import {
  normalizeSegmentDuration,
  resolveGeneratedScriptEditorialDurationSeconds,
  resolveGeneratedScriptEditorialShots,
} from '../../production/shots/editorial-shots'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { resolveGroupingLimits, type ScriptShotGroupingCapabilities } from './shot-grouping-capabilities'
import {
  coversShotIndexes,
  createShotMarker,
  renderSourceBlock,
  type ScriptShotGroupingPlan,
  type ShotGroupingGroup,
} from './shot-grouping-plan'
import { createScriptShotGroupingPrompt } from './shot-grouping-prompt'
import { mergeGeneratedScriptShots, renumberShots } from '../shots/shot-merging'
import { attachSingleShotTimeline } from '../shots/timeline-segment'

export interface ScriptShotGroupingRequest {
  prompt: string
  sourceText: string
  locale: TextLanguage
  shotPlanningMode: 'auto'
  responseMode: 'script_shot_grouping'
  generationDurationCapSeconds?: number
  pacingSceneSeconds?: number
}

export interface ScriptShotGroupingOutcome {
  /** Retained when every row became a unit of its own. */
  kind: 'grouped' | 'retained'
  groupCount: number
  sourceShotCount: number
  script: GeneratedScript
}

export function createScriptShotGroupingRequest({
  script,
  locale,
  capabilities,
}: {
  script: GeneratedScript
  locale: TextLanguage
  capabilities?: ScriptShotGroupingCapabilities
}): ScriptShotGroupingRequest {
  const shots = listRows(script)
  return {
    prompt: createScriptShotGroupingPrompt(locale, shots.length, sumEditorialSeconds(shots), resolveGroupingLimits(capabilities)),
    sourceText: renderScriptShotGroupingSource(script, locale),
    locale,
    shotPlanningMode: 'auto',
    responseMode: 'script_shot_grouping',
    generationDurationCapSeconds: capabilities?.maxDurationSeconds,
    pacingSceneSeconds: capabilities?.recommendedDurationSeconds,
  }
}

/** The storyboard as the planning model reads it. */
function renderScriptShotGroupingSource(script: GeneratedScript, locale: TextLanguage): string {
  return listRows(script)
    .map((shot) => renderShot(shot, locale))
    .join('\n\n')
}

/** A plan that leaves every row on its own, for when no model gave a usable one. */
export function createRetainedScriptShotGroupingPlan(script: GeneratedScript): ScriptShotGroupingPlan {
  const groups = listRows(script).map((shot): ShotGroupingGroup => {
    const contract = normalizeShotGenerationContract(shot.generationContract)
    const segment = {
      sourceShotIndex: shot.index,
      viewpointType: 'objective',
      visualMode: 'main',
      speechMode: shot.speechMode ?? 'none',
      spokenContent: shot.dialogueOrNarration ?? '',
      soundContent: shot.soundEffect ?? '',
      cameraAngle: shot.directorPlan?.cameraAngle,
      shotSize: shot.shotSize,
      cameraMotion: shot.cameraMotion,
      transitionIn: contract?.transition.incoming ?? { type: 'cut' },
      continuityCarry: contract?.continuity.incomingState,
    } as const
    return { segments: [segment] }
  })
  return { groups }
}

/** Whether each row fits into a clip of its own; if not, no plan can be carried out, and none is worth paying for. */
export function canGroupScriptShots(script: GeneratedScript, capabilities: Partial<ScriptShotGroupingCapabilities>): boolean {
  const limits = resolveGroupingLimits(capabilities)
  return listRows(script).every((shot) => fitsLimits([shot], limits))
}

/** Splits groups that are too long or too full. Nothing when the plan doesn't fit the script, or a row the limits. */
export function fitScriptShotGroupingPlanToDuration(
  script: GeneratedScript,
  plan: ScriptShotGroupingPlan,
  capabilities: Partial<ScriptShotGroupingCapabilities>,
): ScriptShotGroupingPlan | undefined {
  const limits = resolveGroupingLimits(capabilities)
  const pairs = pairGroupsWithShots(script, plan)
  if (!pairs) return undefined
  const groups: ShotGroupingGroup[] = []
  for (const { group, shots } of pairs) {
    if (!shots.every((shot) => fitsLimits([shot], limits))) return undefined
    let start = 0
    for (let end = 1; end <= shots.length; end += 1) {
      if (end < shots.length && fitsLimits(shots.slice(start, end + 1), limits)) continue
      groups.push({ ...group, segments: group.segments.slice(start, end) })
      start = end
    }
  }
  return { ...plan, groups }
}

/** Carries out a plan. Nothing when it doesn't name every row once and in order, or breaks the limits. */
export function materializeScriptShotGrouping(
  script: GeneratedScript,
  plan: ScriptShotGroupingPlan,
  capabilities?: Partial<ScriptShotGroupingCapabilities>,
): GeneratedScript | undefined {
  const limits = resolveGroupingLimits(capabilities)
  const pairs = pairGroupsWithShots(script, plan)
  if (!pairs?.every(({ shots }) => fitsLimits(shots, limits))) return undefined
  const units = pairs.flatMap(({ group, shots }): GeneratedScriptShot[] => {
    const [shot] = shots
    const unit =
      shot && shots.length === 1
        ? attachSingleShotTimeline(shot, group.segments[0])
        : mergeGeneratedScriptShots(shots, group.segments)?.shot
    return unit ? [{ ...unit, unitRole: 'generation_unit' }] : []
  })
  return reconcileGeneratedScriptShotLinks({
    ...script,
    editorialShots: listRows(script),
    durationSuggestion: formatRuntime(sumEditorialSeconds(units)),
    shots: renumberShots(units),
    shotLinks: undefined,
  })
}

export function evaluateScriptShotGrouping(
  source: GeneratedScript,
  plan: ScriptShotGroupingPlan,
  capabilities?: Partial<ScriptShotGroupingCapabilities>,
): ScriptShotGroupingOutcome | undefined {
  const script = materializeScriptShotGrouping(source, plan, capabilities)
  if (!script) return undefined
  const groupCount = script.shots.length
  const sourceShotCount = listRows(source).length
  return { kind: groupCount < sourceShotCount ? 'grouped' : 'retained', groupCount, sourceShotCount, script }
}

/** A running time such as "2m 5s". */
export function formatRuntime(seconds: number): string {
  const wholeSeconds = Math.round(seconds)
  const minutes = Math.floor(wholeSeconds / 60)
  return minutes > 0 ? `${minutes}m ${wholeSeconds % 60}s` : `${wholeSeconds}s`
}

/** Units that were merged by hand have numbers of their own beside their rows' former ones, but a plan tells rows apart by them. */
function listRows(script: GeneratedScript): GeneratedScriptShot[] {
  const rows = resolveGeneratedScriptEditorialShots(script)
  const isNumbered = rows.every(({ index }, position) => index > (rows[position - 1]?.index ?? 0))
  return isNumbered ? rows : renumberShots(rows)
}

/** The rows that each group of the plan names. */
function pairGroupsWithShots(
  script: GeneratedScript,
  plan: ScriptShotGroupingPlan,
): { group: ShotGroupingGroup; shots: GeneratedScriptShot[] }[] | undefined {
  const shots = listRows(script)
  const indexes = shots.map((shot) => shot.index)
  if (shots.length === 0 || !coversShotIndexes(plan, indexes) || plan.groups.some((group) => group.segments.length === 0)) return undefined
  let end = 0
  return plan.groups.map((group) => {
    const start = end
    end += group.segments.length
    return { group, shots: shots.slice(start, end) }
  })
}

function fitsLimits(shots: readonly GeneratedScriptShot[], { maxDurationSeconds, maxSegments }: ScriptShotGroupingCapabilities): boolean {
  // Rounded as it will be stored: lengths such as 0.1 s don't add up exactly.
  return shots.length <= (maxSegments ?? Infinity) && normalizeSegmentDuration(sumEditorialSeconds(shots)) <= maxDurationSeconds
}

function sumEditorialSeconds(shots: readonly GeneratedScriptShot[]): number {
  return shots.reduce((total, shot) => total + resolveGeneratedScriptEditorialDurationSeconds(shot), 0)
}

function renderShot(shot: GeneratedScriptShot, locale: TextLanguage): string {
  const cells = shot.spreadsheetSource?.cells.map(({ columnIndex, header, value, mappedField }) => ({
    columnIndex,
    header,
    value,
    mappedField,
  }))
  const contract = normalizeShotGenerationContract(shot.generationContract)
  const fields = {
    durationSeconds: resolveGeneratedScriptEditorialDurationSeconds(shot),
    providerSourceDurationSeconds: shot.durationSeconds,
    shotSize: nameShotSize(shot.shotSize, locale),
    cameraAngle: shot.directorPlan?.cameraAngle,
    cameraMotion: shot.cameraMotion,
    lightingMood: shot.lightingMood,
    visualDescription: shot.visualDescription,
    dialogueOrNarration: shot.dialogueOrNarration,
    speechMode: shot.speechMode ?? 'none',
    soundEffect: shot.soundEffect,
    sceneLocation: shot.directorPlan?.sceneLocation,
    transitionOut: contract?.transition.outgoing.type,
    continuityOut: contract?.continuity.outgoingState,
    spreadsheetCells: JSON.stringify(cells ?? []),
  }
  return renderSourceBlock(createShotMarker(shot.index), fields)
}
