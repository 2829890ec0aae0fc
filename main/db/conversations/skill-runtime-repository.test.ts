/*
 * Exercises the skill repository against a test database, together with the scoring rules it
 * depends on. Each test starts with a new repository that has one registered package, version 1 of
 * `director`, and one accessible workspace. The tests follow a run or an A/B test from its start
 * to its end and check what is refused on the way. Two tables, `endings` and `refusals`, generate
 * a test for each of their entries.
 */
import { beforeEach, expect, test } from 'vitest'
import type { SkillAbMetric, SkillRunInput, SkillRunUpdate } from '#schema/records/skill-run'
import { calculateWeightedScore, validateMetrics } from './skill-ab-scoring'
import { SkillRuntimeRepository } from './skill-runtime-repository'
import { openTestProject, TEST_WORKSPACE_ID } from '../test-project'

let skills: SkillRuntimeRepository
/**
 * The repository gets a function that reads this variable, so a test can change the access after
 * the repository was built.
 */
let accessible: string[]

beforeEach(() => {
  const db = openTestProject()
  accessible = [TEST_WORKSPACE_ID]
  skills = new SkillRuntimeRepository(db, () => accessible)
  skills.registerPackage({ manifest: SKILL })
})

/**
 * Declared below the hook that uses it, which works because the hook runs only after the whole
 * module has been evaluated.
 */
const SKILL = { id: 'director', version: '1' }
/**
 * The ranges and weights differ on purpose of the arithmetic: b starts at 1 and a counts double,
 * so neither an ignored minimum nor an ignored weight would give the expected score.
 */
const METRICS: SkillAbMetric[] = [
  { id: 'a', label: 'Action', weight: 2, minScore: 0, maxScore: 5 },
  { id: 'b', label: 'Light', weight: 1, minScore: 1, maxScore: 10 },
]

/**
 * The given fields come last and replace the defaults, such as the version.
 */
const start = (input: Partial<SkillRunInput> = {}) =>
  skills.startRun({ skillId: 'director', skillVersion: '1', projectId: 'project_1', ...input }, TEST_WORKSPACE_ID)
const startTest = () =>
  skills.createAbTest(
    {
      skillId: 'director',
      skillVersion: '1',
      projectId: 'project_1',
      title: 'Rain',
      input: { scene: 'harbour' },
      metrics: METRICS,
      requiredQualityGates: [{ gateId: 'g', label: 'Gate' }],
    },
    TEST_WORKSPACE_ID,
  )

test('registering a package again replaces it; a disabled one starts no run', () => {
  const first = skills.listPackages()[0]
  const second = skills.registerPackage({ manifest: { ...SKILL, name: 'Director' }, enabled: false })
  // The first installation time survives the replacement.
  expect(second).toMatchObject({ manifest: { name: 'Director' }, enabled: false, installedAt: first?.installedAt })
  expect(skills.listPackages()).toEqual([second])
  expect(() => start()).toThrow('Skill package director@1 is disabled.')
  expect(() => start({ skillVersion: '2' })).toThrow('Skill package director@2 is not registered.')
  // Leaving out `enabled` means enabled. The next line needs that, as a disabled package would be
  // refused before the missing A/B test is noticed.
  skills.registerPackage({ manifest: { id: 'director', version: '3' } })
  expect(() => start({ skillVersion: '3', abTestId: 'gone' })).toThrow('Skill A/B test gone was not found.')
  // Version 1 is still disabled here: opening a test requires the package to be registered, not
  // enabled.
  expect(startTest().status).toBe('running')
})

test('a run lists each module and gate once and keeps what it required', () => {
  const gate = { gateId: 'g', label: 'Gate' }
  const { id } = start({ loadedModules: ['m', 'm', 'n'], requiredQualityGates: [gate, gate] })
  skills.updateRun(id, { moduleId: 'm', note: 'First' })
  // The report says the gate is not required, but the run declared it so, and that stands.
  const checked = skills.updateRun(id, { moduleId: 'o', qualityGate: { ...gate, required: false, status: 'passed' }, note: 'Second' })
  expect(checked.loadedModules.map((module) => module.moduleId)).toEqual(['m', 'n', 'o'])
  expect(checked.qualityGates).toMatchObject([{ gateId: 'g', required: true, status: 'passed', checkedAt: expect.any(String) }])
  expect(checked.notes).toEqual(['First', 'Second'])
  const reopened = skills.updateRun(id, { qualityGate: { ...gate, required: false, status: 'pending' } })
  // The time becomes undefined, which `JSON.stringify` leaves out, so the gate read back lacks the
  // property altogether.
  expect(reopened.qualityGates[0]).not.toHaveProperty('checkedAt')
})

const degradation = { code: 'd', message: 'No audio' }
/**
 * In the second case the resolved entry does not cover the new report, so one degradation is open
 * at the end. In the third, one update repeats the degradation and resolves it, and nothing stays
 * open.
 */
const endings: { name: string; updates: SkillRunUpdate[]; refusal?: string }[] = [
  { name: 'with a gate that is still open', updates: [], refusal: 'required quality gates not passed (g)' },
  {
    name: 'with a degradation that came back',
    updates: [{ degradation }, { resolveDegradationCode: 'd' }, { degradation }],
    refusal: 'unresolved degradations exist (d)',
  },
  { name: 'with every degradation resolved', updates: [{ degradation }, { degradation, resolveDegradationCode: 'd' }] },
]
for (const { name, updates, refusal } of endings) {
  test(`a run ${name} ${refusal ? 'ends only as degraded' : 'completes'}`, () => {
    const { id } = start({ requiredQualityGates: [{ gateId: 'g', label: 'Gate' }] })
    // The case without updates is the one about an open gate, so the gate is passed only in the
    // others.
    if (updates.length > 0) skills.updateRun(id, { qualityGate: { gateId: 'g', label: 'Gate', required: true, status: 'passed' } })
    for (const update of updates) skills.updateRun(id, update)
    // A refusal writes nothing; the run is still running and can end as degraded just below.
    if (refusal) expect(() => skills.finishRun(id, { status: 'completed' })).toThrow(refusal)
    const status = refusal ? 'degraded' : 'completed'
    expect(skills.finishRun(id, { status, output: { ok: 1 } })).toMatchObject({
      status,
      output: { ok: 1 },
      completedAt: expect.any(String),
    })
    // Even an empty update is refused, because the status is checked before the content.
    expect(() => skills.updateRun(id, {})).toThrow(`Skill run ${id} is already ${status}.`)
  })
}

test('a test completes once both runs have ended and are scored', () => {
  const { id, baselineRunId, skillRunId } = startTest()
  expect(skills.requireRun(baselineRunId)).toMatchObject({
    variant: 'baseline',
    abTestId: id,
    qualityGates: [],
    input: { scene: 'harbour' },
  })
  expect(skills.requireRun(skillRunId)).toMatchObject({
    variant: 'skill',
    abTestId: id,
    qualityGates: [{ gateId: 'g', status: 'pending' }],
  })
  // b is fixed at its maximum of 10, so the result varies with a alone.
  const score = (variant: 'baseline' | 'skill', a: number) => skills.scoreAbVariant(id, { variant, metricScores: { a, b: 10 } })
  expect(() => score('skill', 4)).toThrow('A/B skill run must finish as completed or degraded before scoring; found running.')
  skills.finishRun(baselineRunId, { status: 'completed' })
  // Gate g is still pending, which rules out completed; a degraded run can be scored all the same.
  skills.finishRun(skillRunId, { status: 'degraded' })
  score('skill', 1)
  // The second score replaces the first, and the test stays open with one variant scored. The
  // value is (4/5 × 2 + 1) / 3, or 86.67 percent.
  expect(score('skill', 4)).toMatchObject({ status: 'running', scores: [{ variant: 'skill', weightedScore: 86.67 }] })
  expect(score('baseline', 0)).toMatchObject({ status: 'completed', completedAt: expect.any(String) })
  expect(() => score('baseline', 5)).toThrow(`Skill A/B test ${id} is already completed.`)
})

test('a test closes without scores only with a reason and after both runs', () => {
  const { id, baselineRunId, skillRunId } = startTest()
  const close = (reason: string) => skills.finishAbTest(id, { status: 'blocked', reason })
  expect(() => close('No media')).toThrow('variant runs are still running (baseline, skill)')
  // Failed runs can't be scored, but they have ended, and that is all that closing asks of them.
  for (const runId of [baselineRunId, skillRunId]) skills.finishRun(runId, { status: 'failed' })
  // A blank reason counts as none, and the text around a real one is trimmed.
  expect(() => close(' ')).toThrow('requires a non-empty reason')
  expect(close(' No media ')).toMatchObject({ status: 'blocked', statusReason: 'No media' })
})

test('runs and tests of other workspaces can be neither seen nor started', () => {
  const run = start()
  const abTest = startTest()
  // Takes the access away after the run and the test were made; the rows themselves are unchanged.
  accessible = ['workspace_personal_1']
  expect([skills.getRun(run.id), skills.getAbTest(abTest.id), skills.listRuns()]).toEqual([null, null, []])
  // The message is that of a run that does not exist, so it does not reveal that there is one.
  expect(() => skills.finishRun(run.id, { status: 'failed' })).toThrow(`Skill run ${run.id} was not found.`)
  expect(() => start()).toThrow(`Workspace ${TEST_WORKSPACE_ID} is not accessible.`)
  expect(() => startTest()).toThrow(`Workspace ${TEST_WORKSPACE_ID} is not accessible.`)
})

const metric = METRICS[0] as SkillAbMetric
/**
 * Each attempt is a function, so its error is thrown inside the test and not while the table is
 * built. The maximum of 0 equals the minimum, which shows that a range must not be empty.
 */
const refusals: { message: string; attempt: () => unknown }[] = [
  { message: 'A/B test requires at least one metric.', attempt: () => validateMetrics([]) },
  { message: 'A/B metric ids must be unique.', attempt: () => validateMetrics([metric, metric]) },
  { message: 'A/B metric a weight must be positive.', attempt: () => validateMetrics([{ ...metric, weight: 0 }]) },
  { message: 'A/B metric a maxScore must exceed minScore.', attempt: () => validateMetrics([{ ...metric, maxScore: 0 }]) },
  { message: 'Unknown A/B metric scores: c.', attempt: () => calculateWeightedScore(METRICS, { a: 1, c: 1 }) },
  { message: 'Missing A/B metric scores: b.', attempt: () => calculateWeightedScore(METRICS, { a: 1 }) },
  { message: 'A/B metric b must be between 1 and 10.', attempt: () => calculateWeightedScore(METRICS, { a: 1, b: 0.5 }) },
]
for (const { message, attempt } of refusals) test(`refuses: ${message}`, () => expect(attempt).toThrow(message))
