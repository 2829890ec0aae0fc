import { expect, test } from 'vitest'
import type { ShotTakeReviewInput } from '#schema/production/shots/shot-creative'
import { openTestStore, recordChanges } from '../test-store'

const SKILL = { id: 'director', version: '1' }

const modules = [
  { moduleId: 'tovan-shot-intent', fields: ['narrativeJob', 'feltIntent'] },
  { moduleId: 'tovan-continuity-design', fields: ['startState', 'endState', 'transition', 'dependency'] },
  { moduleId: 'tovan-reference-direction', fields: ['referencePolicy'] },
  { moduleId: 'tovan-performance-motion', fields: ['actionChain'] },
  { moduleId: 'tovan-cinematography', fields: ['camera', 'lighting'] },
  { moduleId: 'tovan-sound-dialogue', fields: ['audioPolicy'] },
  { moduleId: 'tovan-prompt-compiler', fields: ['promptDraft'] },
  { moduleId: 'tovan-prompt-quality', fields: ['finalPrompt'] },
].map((module) => ({ ...module, reason: 'It is needed.' }))

const values: Record<string, unknown> = {
  narrativeJob: 'She decides to leave.',
  feltIntent: 'Relief',
  startState: 'At the door',
  endState: 'On the street',
  transition: { incoming: { type: 'cut' }, outgoing: { type: 'cut' } },
  dependency: 'independent',
  referencePolicy: { required: [], optional: [], forbidden: [] },
  actionChain: ['Stops', 'Turns', 'Leaves'],
  camera: { move: 'static' },
  lighting: { key: 'low' },
  audioPolicy: { speech: false, ambience: true, foley: true, music: 'none' },
  promptDraft: 'A woman leaves.',
  finalPrompt: 'A woman leaves a house in the rain.',
}

const contributions = modules.map(({ moduleId, fields }) => ({
  moduleId,
  values: Object.fromEntries(fields.map((field) => [field, values[field]])),
}))

const scores = { identityConsistency: 5, actionCompletion: 4, cameraIntent: 4, continuity: 5, audioDialogue: 3, styleCoherence: 3 }

function openShot() {
  const store = openTestStore({ userId: 'mei' })
  const { id: projectId } = store.projects.createProject('Dawn')
  const episode = store.production.upsertEpisode({ projectId })
  const shot = store.production.createShot(episode.id, { index: 0, prompt: 'Rain', dialogue: '  ' })
  store.skills.registerSkillPackage({ manifest: SKILL })
  const run = store.skills.startSkillRun({ skillId: SKILL.id, skillVersion: SKILL.version, projectId, episodeId: episode.id })
  const take = store.tasks.createGenerationTask('take', 'video', { shotId: shot.id })
  store.tasks.settleGenerationTaskForExecution(take.id, take, { result: {} })
  const review: ShotTakeReviewInput = {
    shotId: shot.id,
    taskId: 'take',
    skillRunId: run.id,
    verdict: 'keep',
    evidenceSource: 'client_observed',
    evidence: 'Watched it twice.',
    scores,
    nextAction: ' Use it ',
    acceptedForContinuity: true,
    observedEndState: ' On the bridge ',
  }
  return { store, projectId, episode, shot, run, review }
}

test('a composed plan changes its shot and is reported in the run', () => {
  const { store, projectId, shot, run } = openShot()
  const plan = store.shotCreative.createShotModulePlan({ shotId: shot.id, skillRunId: run.id, goal: ' Let her go ', modules })
  const changes = recordChanges(store)
  expect(() => store.shotCreative.composeShotContract({ planId: plan.id, contributions: contributions.slice(1) })).toThrow('incomplete')
  expect(changes).toEqual([])

  const composed = store.shotCreative.composeShotContract({ planId: plan.id, contributions })
  expect(changes).toEqual([
    { scope: 'shots', entityId: shot.id },
    { scope: 'skills', projectId, entityId: plan.id },
  ])
  expect(composed.shot).toMatchObject({ prompt: values.finalPrompt, emotion: 'Relief' })
  expect(store.shotCreative.listShotModulePlans(shot.id)).toEqual([composed.plan])
  const reported = store.skills.getSkillRun(run.id)
  expect(reported?.notes[0]).toMatch(`Shot module plan ${plan.id} created for ${shot.id}: tovan-shot-intent, tovan-continuity-design`)
  expect(reported?.loadedModules.map(({ moduleId }) => moduleId)).toEqual(modules.map(({ moduleId }) => moduleId))
  expect(reported?.qualityGates).toMatchObject([
    { gateId: 'module_plan_composed', status: 'passed', evidence: `${plan.id} composition v1` },
  ])
})

test('an accepted take tells where the next shot begins, and is reviewed once', () => {
  const { store, projectId, shot, run, review } = openShot()
  const changes = recordChanges(store)
  const recorded = store.shotCreative.recordShotTakeReview(review)
  expect(recorded).toMatchObject({ weightedScore: 80, nextAction: 'Use it', observedEndState: 'On the bridge' })
  expect(changes).toEqual([
    { scope: 'shots', entityId: shot.id },
    { scope: 'skills', projectId, entityId: recorded.id },
  ])
  expect(store.production.getShot(shot.id)?.generationContract).toMatchObject({
    audio: { speech: false },
    continuity: { outgoingState: 'On the bridge' },
  })
  expect(store.skills.getSkillRun(run.id)?.qualityGates).toMatchObject([{ evidence: `${recorded.id}: keep, score 80` }])
  expect(() => store.shotCreative.recordShotTakeReview({ ...review, verdict: 'fix_in_post' })).toThrow('already has a take review.')
})

test('refuses a review that is incomplete or about something else, and stores nothing of it', () => {
  const { store, projectId, shot, run, review } = openShot()
  const { id: otherShotId } = store.production.createShot(shot.episodeId, { index: 1, prompt: '' })
  const { id: otherEpisodeId } = store.production.upsertEpisode({ projectId })
  const { id: farShotId } = store.production.createShot(otherEpisodeId, { index: 0, prompt: '' })
  store.tasks.createGenerationTask('running', 'video', { shotId: shot.id })
  const far = store.tasks.createGenerationTask('far', 'video', { shotId: farShotId })
  store.tasks.settleGenerationTaskForExecution(far.id, far, { result: {} })
  const cases: [Partial<ShotTakeReviewInput>, string][] = [
    [{ taskId: 'gone' }, 'Generation task gone was not found.'],
    [{ taskId: 'running' }, 'A Shot take review requires a completed video generation task.'],
    [{ shotId: otherShotId }, `Generation task take does not belong to Shot ${otherShotId}.`],
    [{ evidence: ' ' }, 'Take review evidence and nextAction must be non-empty.'],
    [{ verdict: 'reroll' }, 'Take verdict reroll requires one explicit changedVariable.'],
    [{ verdict: 'reroll', changedVariable: 'camera' }, 'Take verdict reroll cannot be accepted for continuity.'],
    [{ observedEndState: '' }, 'An accepted continuity take requires a concrete observedEndState.'],
    [{ scores: { ...scores, continuity: 6 } }, 'Shot take quality score continuity must be between 0 and 5.'],
    [{ shotId: farShotId, taskId: 'far' }, `Skill run ${run.id} does not belong to Episode ${otherEpisodeId}.`],
  ]
  for (const [changed, message] of cases) expect(() => store.shotCreative.recordShotTakeReview({ ...review, ...changed })).toThrow(message)
  store.skills.finishSkillRun(run.id, { status: 'failed' })
  expect(() => store.shotCreative.recordShotTakeReview(review)).toThrow(`Skill run ${run.id} is already failed.`)
  expect(store.shotCreative.listShotTakeReviews(shot.id)).toEqual([])
  expect(store.production.getShot(shot.id)).toEqual(shot)
})
