import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import type { SkillAbTest, SkillRun } from '#schema/records/skill-run'
import type { LocalStore } from '../../store'
import { findCanvas, findFreePosition, findWindow, nextZIndex, saveCanvas, withWindow } from './project-canvas'

const RUN_PREFIX = 'window__skill_run__'
const TEST_PREFIX = 'window__skill_ab__'
const traceNodeSize = { width: 420, height: 420 }

/** Shows the run as a text node of its project's canvas, which is rewritten at every change. */
export function materializeSkillRunCanvas(store: LocalStore, run: SkillRun): void {
  const { id, skillId, skillVersion, status, variant, abTestId, createdAt } = run
  writeTrace(store, run.projectId, RUN_PREFIX + id, `${skillId} · ${variant} · ${status}`, {
    text: formatSkillRunTrace(run),
    sourceDocument: { fileName: `skill-run-${id}.md`, format: 'md', importedAt: createdAt, sourceType: 'skill_run' },
    ...{ skillRunId: id, skillId, skillVersion, skillRunStatus: status, skillRunVariant: variant, abTestId },
  })
}

export function materializeSkillAbTestCanvas(store: LocalStore, test: SkillAbTest): void {
  const { id, status, baselineRunId, skillRunId, createdAt } = test
  writeTrace(store, test.projectId, TEST_PREFIX + id, `A/B · ${test.title}`, {
    text: formatSkillAbTrace(test),
    sourceDocument: { fileName: `skill-ab-${id}.md`, format: 'md', importedAt: createdAt, sourceType: 'skill_ab_test' },
    ...{ skillAbTestId: id, skillAbStatus: status, baselineRunId, skillRunId },
  })
}

/** For what may belong to a run. */
export function refreshSkillRunTrace(store: LocalStore, runId: string | undefined): void {
  const run = runId && store.skills.getSkillRun(runId)
  if (run) materializeSkillRunCanvas(store, run)
}

function writeTrace(store: LocalStore, projectId: string, id: string, title: string, data: JsonRecord): void {
  const canvas = findCanvas(store, projectId)
  if (!canvas) return
  const { document } = canvas
  const node = findWindow(document, id) ?? placeTrace(document, id)
  saveCanvas(store, canvas, withWindow(document, { ...node, title, data, updatedAt: new Date().toISOString() }))
}

function placeTrace(document: CanvasDocument, id: string) {
  const { x, y } = findFreePosition(document, traceNodeSize)
  return { id, type: 'text-editor' as const, x: Math.round(x), y: Math.round(y), ...traceNodeSize, zIndex: nextZIndex(document) }
}

function formatSkillRunTrace(run: SkillRun): string {
  const { loadedModules, qualityGates, degradations, notes } = run
  const modules = loadedModules.map(({ moduleId, loadedAt }) => dotted(moduleId, loadedAt))
  const gates = qualityGates.map(({ status, gateId, label, evidence }) => dotted(`[${status}] ${gateId}`, label, evidence))
  const problems = degradations.map(({ resolved, code, message }) => dotted(`[${resolved ? 'resolved' : 'open'}] ${code}`, message))
  return [
    '# Skill Run',
    ...fields({
      run: run.id,
      skill: `${run.skillId}@${run.skillVersion}`,
      variant: run.variant,
      status: run.status,
      started: run.createdAt,
      completed: run.completedAt,
    }),
    ...section('Loaded modules', modules, 'none recorded'),
    ...section('Quality gates', gates, 'none recorded'),
    ...section('Degradations', problems, 'none'),
    ...(notes.length > 0 ? section('Notes', notes) : []),
  ].join('\n')
}

function formatSkillAbTrace(test: SkillAbTest): string {
  const metrics = test.metrics.map(({ id, weight, minScore, maxScore, label }) =>
    dotted(id, `weight=${weight}`, `range=${minScore}-${maxScore}`, label),
  )
  const scores = ['baseline', 'skill'].map((variant) => {
    const score = test.scores.findLast((candidate) => candidate.variant === variant)
    return `${variant}: ${score ? dotted(`${score.weightedScore}/100`, JSON.stringify(score.metricScores), score.evidence) : 'pending'}`
  })
  return [
    '# Skill A/B Test',
    ...fields({
      test: test.id,
      status: test.status,
      reason: test.statusReason,
      skill: `${test.skillId}@${test.skillVersion}`,
      baselineRun: test.baselineRunId,
      skillRun: test.skillRunId,
    }),
    ...section('Frozen metrics', metrics),
    ...section('Scores', scores),
  ].join('\n')
}

const dotted = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(' · ')

const fields = (values: Record<string, string | undefined>) =>
  Object.entries(values).flatMap(([name, value]) => (value ? `${name}: ${value}` : []))

function section(heading: string, items: readonly string[], whenEmpty = ''): string[] {
  return ['', `## ${heading}`, ...(items.length > 0 ? items : [whenEmpty]).map((item) => `- ${item}`)]
}
