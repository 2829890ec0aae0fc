/*
 * Declares the tools by which an agent registers Skill packages, runs them, and compares a run
 * with a baseline. A tool pairs a zod input shape with a run function that hands the parsed input
 * to store.skills, which holds the state. Calls that start, change or close a run or a test send
 * the record they get back through showRun or showTest, so the canvas trace follows the stored
 * state; registering, listing and reading leave the canvas alone. The id from a start or create
 * call is what the later update, score and finish calls take.
 */
import { z } from 'zod'
import type { SkillAbTest, SkillRun } from '#schema/records/skill-run'
import type { LocalStore } from '../../store'
import { materializeSkillAbTestCanvas, materializeSkillRunCanvas, refreshSkillRunTrace } from '../canvas/skill-traces'
import { id, jsonObject, text } from '../input-fragments'
import { defineTool } from '../tool'

const variant = z.enum(['baseline', 'skill'])
/**
 * What is known of a gate when it is declared: which one it is and how it reads. update_skill_run
 * extends this shape with required, status and evidence, so a field added here appears in both
 * places.
 */
const gate = z.object({ gateId: id, label: text })
/**
 * A plain record of fields rather than a z.object, so that it can be spread into the inputs of
 * start_skill_run and create_skill_ab_test. A change here alters what both tools accept.
 */
const skill = { skillId: id, skillVersion: id, projectId: id, episodeId: id.optional(), requiredQualityGates: z.array(gate).optional() }

export const skillTools = {
  register_skill_package: defineTool({
    title: 'Register skill package',
    description:
      'Register or update a versioned declarative Skill package in the desktop local runtime. Registration adds no provider capability and does not execute the Skill.',
    input: { manifest: z.looseObject({ id, version: id }), source: z.string().optional(), enabled: z.boolean().optional() },
    // The manifest is a loose object: keys other than id and version are passed on to the store,
    // where a plain z.object would strip them.
    run: (input, { localStore }) => localStore.skills.registerSkillPackage(input),
  }),
  list_skill_packages: defineTool({
    title: 'List skill packages',
    description: 'List the registered Skill packages.',
    input: {},
    run: (_input, { localStore }) => localStore.skills.listSkillPackages(),
  }),
  start_skill_run: defineTool({
    title: 'Start skill run',
    description:
      'Start an observable Skill run and immediately materialize a live text trace on the target project canvas. Declare every required quality gate before execution.',
    input: {
      ...skill,
      sessionId: id.optional(),
      abTestId: id.optional(),
      variant: variant.optional(),
      input: jsonObject.optional(),
      loadedModules: z.array(id).optional(),
    },
    // The store comes first, and the trace is drawn from the record that it returns. If the store
    // throws, showRun is not reached and nothing is drawn.
    run: (input, { localStore: store }) => showRun(store, store.skills.startSkillRun(input)),
  }),
  update_skill_run: defineTool({
    title: 'Update skill run',
    description: 'Record the progress of a Skill run.',
    input: {
      runId: id,
      moduleId: id.optional(),
      qualityGate: gate
        .extend({ required: z.boolean(), status: z.enum(['pending', 'passed', 'failed', 'skipped']), evidence: z.string().optional() })
        .optional(),
      degradation: z.object({ code: id, message: text, phase: z.string().optional(), resolved: z.literal(false).optional() }).optional(),
      resolveDegradationCode: id.optional(),
      note: text.optional(),
      output: jsonObject.optional(),
    },
    // The id is split off and the rest goes on as one update, in which a field that was not sent
    // is absent. A degradation can be reported here only as unresolved, since resolved accepts
    // nothing but false; clearing one goes by its code in resolveDegradationCode.
    run: ({ runId, ...update }, { localStore: store }) => showRun(store, store.skills.updateSkillRun(runId, update)),
  }),
  finish_skill_run: defineTool({
    title: 'Finish skill run',
    description:
      'Finish a Skill run. Completed is rejected while required gates are not passed or degradations remain unresolved; use degraded or failed explicitly instead of silently claiming success.',
    input: { runId: id, status: z.enum(['completed', 'degraded', 'failed', 'canceled']), output: jsonObject.optional() },
    // The schema lets any of the four end states through, because it cannot see the gates of the
    // run. When the store refuses one by throwing, showRun is skipped and the trace stays as it
    // was.
    run: ({ runId, ...end }, { localStore: store }) => showRun(store, store.skills.finishSkillRun(runId, end)),
  }),
  get_skill_run: defineTool({
    title: 'Get skill run',
    description: 'Read a Skill run; null for an unknown id.',
    input: { runId: id },
    run: ({ runId }, { localStore }) => localStore.skills.getSkillRun(runId),
  }),
  list_skill_runs: defineTool({
    title: 'List skill runs',
    description: 'List Skill runs, newest first.',
    input: { projectId: id.optional(), skillId: id.optional(), limit: z.int().min(1).max(200).optional() },
    // The filter is handed on whole, so without a limit the count is up to the store; a limit that
    // is sent must lie from 1 to 200.
    run: (filter, { localStore }) => localStore.skills.listSkillRuns(filter),
  }),
  create_skill_ab_test: defineTool({
    title: 'Create skill A/B test',
    description:
      'Freeze one input snapshot and metric rubric, create paired baseline and Skill runs, and materialize all three live trace nodes on the project canvas. This tool does not spend credits or generate media.',
    input: {
      ...skill,
      title: text,
      input: jsonObject,
      metrics: z.array(z.object({ id, label: text, weight: z.number().positive(), minScore: z.number(), maxScore: z.number() })).min(1),
    },
    // One call to the store makes the test together with its baseline and Skill runs. The test
    // carries the ids of the runs, not their records, which is why their traces go through
    // refreshSkillRunTrace by id instead of showRun. The trace of the test itself follows last.
    run(input, { localStore: store }) {
      const test = store.skills.createSkillAbTest(input)
      for (const runId of [test.baselineRunId, test.skillRunId]) refreshSkillRunTrace(store, runId)
      return showTest(store, test)
    },
  }),
  score_skill_ab_variant: defineTool({
    title: 'Score skill A/B variant',
    description:
      'Record one baseline or Skill score against the frozen rubric. The desktop validates metric ids and ranges, calculates a normalized weighted score, and updates the live A/B canvas trace.',
    input: { abTestId: id, variant, metricScores: z.record(z.string(), z.number()), evidence: z.string().optional() },
    // The keys of metricScores are any strings here, since the rubric belongs to the stored test
    // and is unknown to the schema. Metric ids and score ranges can therefore be checked only once
    // abTestId has led to that test.
    run: ({ abTestId, ...score }, { localStore: store }) => showTest(store, store.skills.scoreSkillAbVariant(abTestId, score)),
  }),
  get_skill_ab_test: defineTool({
    title: 'Get skill A/B test',
    description: 'Read an A/B test with its rubric and scores; null for an unknown id.',
    input: { abTestId: id },
    run: ({ abTestId }, { localStore }) => localStore.skills.getSkillAbTest(abTestId),
  }),
  finish_skill_ab_test: defineTool({
    title: 'Finish skill A/B test',
    description:
      'Close a running A/B test as blocked, failed, or canceled with a required reason. Completed remains score-derived so an unreviewed comparison cannot claim success.',
    input: { abTestId: id, status: z.enum(['blocked', 'failed', 'canceled']), reason: text },
    // The schema has no completed among its states, so this tool cannot be used to declare a
    // comparison won; the reason is required for each state that it does take.
    run: ({ abTestId, ...closure }, { localStore: store }) => showTest(store, store.skills.finishSkillAbTest(abTestId, closure)),
  }),
}

/**
 * Returns the very record that it drew, so that a run function can be one expression and the
 * agent's answer matches the trace.
 */
function showRun(store: LocalStore, run: SkillRun): SkillRun {
  materializeSkillRunCanvas(store, run)
  return run
}

function showTest(store: LocalStore, test: SkillAbTest): SkillAbTest {
  materializeSkillAbTestCanvas(store, test)
  return test
}
