import type { Database } from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { SHOT_MODULE_FIELD_OWNERSHIP, type ShotCreativeContract } from '#schema/production/shots/shot-module-plan'
import type { ShotTakeReviewInput } from '#schema/production/shots/shot-creative'
import { GenerationTaskRepository } from '../canvas/generation-task-repository'
import { ShotCreativeRepository } from './shot-creative-repository'
import { ShotRepository } from './shot-repository'
import { openTestProject, TEST_WORKSPACE_ID } from '../test-project'

let db: Database
let creative: ShotCreativeRepository
let shots: ShotRepository
let shotId: string

beforeEach(() => {
  db = openTestProject()
  creative = new ShotCreativeRepository(db)
  shots = new ShotRepository(db)
  shotId = shots.createShot(shots.upsertEpisode({ projectId: 'project_1' }).id, { index: 1, prompt: 'Rain' }).id
  const ownership = { workspaceId: TEST_WORKSPACE_ID, actorType: 'anonymous', actorId: null, billingOwnerId: null } as const
  new GenerationTaskRepository(db, () => [TEST_WORKSPACE_ID]).create('task', 'video', {}, ownership)
})

const MODULES = SHOT_MODULE_FIELD_OWNERSHIP.filter(({ moduleId }) => moduleId !== 'tovan-repair-shot').map(({ moduleId, fields }) => ({
  moduleId,
  reason: 'Needed',
  fields: [...fields],
}))

function review(changes: Partial<ShotTakeReviewInput> = {}): ShotTakeReviewInput {
  return {
    shotId,
    taskId: 'task',
    verdict: 'keep',
    evidenceSource: 'client_observed',
    evidence: ' Steady ',
    scores: { continuity: 5 },
    nextAction: ' Cut ',
    ...changes,
  }
}

test('a plan keeps its latest composition and counts them all', () => {
  const plan = creative.createModulePlan({ shotId, goal: ' Tension ', modules: MODULES })
  expect(plan).toMatchObject({ goal: 'Tension', modules: MODULES, contributions: [], compositionVersion: 0 })
  expect(plan.composedContract).toBeUndefined()
  const compose = (narrativeJob: string) =>
    creative.saveComposition({ planId: plan.id, contributions: [{ moduleId: 'tovan-shot-intent', values: { narrativeJob } }] }, {
      narrativeJob,
    } as ShotCreativeContract)
  compose('He waits')
  expect(compose('He leaves')).toMatchObject({
    contributions: [{ values: { narrativeJob: 'He leaves' } }],
    composedContract: { narrativeJob: 'He leaves' },
    compositionVersion: 2,
  })
  expect(creative.listModulePlans(shotId)).toHaveLength(1)
  expect(() => creative.createModulePlan({ shotId, goal: '', modules: MODULES.slice(1) })).toThrow('missing field owners')
  expect(() => creative.saveComposition({ planId: 'none', contributions: [] }, {} as ShotCreativeContract)).toThrow(
    'Shot module plan none was not found.',
  )
})

test('a generated video is reviewed once', () => {
  const stored = creative.createTakeReview(review({ changedVariable: '  ', observedEndState: ' Door open ' }), 83.33)
  expect(stored).toMatchObject({ evidence: 'Steady', nextAction: 'Cut', acceptedForContinuity: false, observedEndState: 'Door open' })
  expect(stored.changedVariable).toBeUndefined()
  expect(creative.getTakeReviewByTaskId('task')).toEqual(stored)
  expect(() => creative.createTakeReview(review({ verdict: 'reroll' }), 10)).toThrow()
  expect(creative.listTakeReviews(shotId)).toEqual([stored])
})

test('plans and reviews go with their shot', () => {
  const plan = creative.createModulePlan({ shotId, goal: 'Tension', modules: MODULES })
  creative.createTakeReview(review(), 50)
  shots.replaceEpisodeShots({ episodeId: shots.getShot(shotId)?.episodeId as string, shots: [] })
  expect([creative.getModulePlan(plan.id), creative.getTakeReviewByTaskId('task')]).toEqual([null, null])
})
