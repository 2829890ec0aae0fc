/*
 * Works out how a skill run's lists change with a report, and whether the run may end as
 * completed. The functions are pure: they take the run and the time and return new lists, and the
 * caller stores them. Gates are declared as pending at the start, updated by reports and judged at
 * the end.
 */
import type {
  SkillDegradation,
  SkillQualityGate,
  SkillQualityGateDefinition,
  SkillRun,
  SkillRunOutcome,
  SkillRunUpdate,
} from '#schema/records/skill-run'

type SkillRunLog = Pick<SkillRun, 'loadedModules' | 'qualityGates' | 'degradations' | 'notes' | 'output'>

/** The run's lists with one report of the agent added to them. */
export function applySkillRunUpdate(run: SkillRunLog, update: SkillRunUpdate, time: string): SkillRunLog {
  const { moduleId, qualityGate, degradation, resolveDegradationCode, note } = update
  const isLoaded = run.loadedModules.some((module) => module.moduleId === moduleId)
  // Recorded before the resolution below is applied, so one update can report a degradation and
  // resolve it at once.
  const degradations = degradation ? recordDegradation(run.degradations, degradation, time) : run.degradations
  // An absent part of the update leaves its list as it was. Without a code to resolve, no
  // degradation matches.
  return {
    loadedModules: moduleId && !isLoaded ? [...run.loadedModules, { moduleId, loadedAt: time }] : run.loadedModules,
    qualityGates: qualityGate ? recordQualityGate(run.qualityGates, qualityGate, time) : run.qualityGates,
    degradations: degradations.map((item) =>
      !item.resolved && item.code === resolveDegradationCode ? { ...item, resolved: true, resolvedAt: time } : item,
    ),
    notes: note ? [...run.notes, note] : run.notes,
    output: update.output ?? run.output,
  }
}

/** A run completes only with every required gate passed and every degradation resolved. */
export function assertSkillRunCanFinish(run: SkillRunLog, outcome: SkillRunOutcome): void {
  // The other outcomes may leave gates and degradations open.
  if (outcome !== 'completed') return
  const open = run.qualityGates.filter((gate) => gate.required && gate.status !== 'passed').map((gate) => gate.gateId)
  if (open.length > 0) throw new Error(`Skill run cannot complete: required quality gates not passed (${open.join(', ')}).`)
  const codes = run.degradations.filter((item) => !item.resolved).map((item) => item.code)
  if (codes.length > 0) {
    throw new Error(
      `Skill run cannot complete: unresolved degradations exist (${codes.join(', ')}). Finish as degraded or resolve them explicitly.`,
    )
  }
}

/** Of two definitions with one id the first counts. */
export function declareRequiredGates(definitions: readonly SkillQualityGateDefinition[] = []): SkillQualityGate[] {
  return definitions
    .filter((gate, index) => definitions.findIndex(({ gateId }) => gateId === gate.gateId) === index)
    .map((gate) => ({ ...gate, required: true, status: 'pending' }))
}

function recordQualityGate(gates: SkillQualityGate[], reported: Omit<SkillQualityGate, 'checkedAt'>, time: string): SkillQualityGate[] {
  // Gates are matched by id, so a report replaces the gate in its place instead of adding a second
  // one.
  const index = gates.findIndex((gate) => gate.gateId === reported.gateId)
  // Once required, a gate stays required, even if a report says otherwise. A return to pending
  // drops the time of the check.
  const gate: SkillQualityGate = {
    gateId: reported.gateId,
    label: reported.label,
    required: reported.required || gates[index]?.required === true,
    status: reported.status,
    evidence: reported.evidence,
    checkedAt: reported.status === 'pending' ? undefined : time,
  }
  // The test for -1 matters: `with` counts negative indexes from the end and would overwrite the
  // last gate.
  return index < 0 ? [...gates, gate] : gates.with(index, gate)
}

function recordDegradation(
  degradations: SkillDegradation[],
  reported: Pick<SkillDegradation, 'code' | 'message' | 'phase'>,
  time: string,
): SkillDegradation[] {
  // Only an open entry is matched. A degradation that comes back after being resolved gets a new
  // entry, while a repeat of an open one updates its text and keeps its first time.
  const index = degradations.findIndex((item) => item.code === reported.code && !item.resolved)
  const degradation: SkillDegradation = {
    code: reported.code,
    message: reported.message,
    phase: reported.phase,
    resolved: false,
    createdAt: degradations[index]?.createdAt ?? time,
  }
  return index < 0 ? [...degradations, degradation] : degradations.with(index, degradation)
}
