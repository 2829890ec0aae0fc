import { expect, test } from 'vitest'
import { resolveGeneratedScriptShotDirectorPlan } from '../../production/director-plan'
import type { GeneratedScript } from '../../production/generated-script'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { planShotMerge, type ShotMergeRequest, splitShotUnit } from './shot-arrangement'
import { moveGeneratedScriptTimelineSegment } from './timeline-segments'

const freshId = () => 'fresh'
const createScript = () => createSampleScript([1, 2, 3, 4].map((index) => createSampleShot({ index, productionShotId: `stored-${index}` })))
const merge = (script: GeneratedScript, request: ShotMergeRequest) => planShotMerge(script, request, freshId)?.script
const idsOf = (script: GeneratedScript | undefined) => script?.shots.map(({ id }) => id)

test('a unit dragged onto the upper half of another plays first, in the place of the other', () => {
  const merged = merge(createScript(), { targetId: 'shot-2', sourceId: 'shot-4', position: 'before' })
  expect(merged?.shots.map(({ index, id }) => `${index} ${id}`)).toEqual(['1 shot-1', '2 shot-4', '3 shot-3'])
  expect(merged?.shots[1]?.timelineSegments?.map(({ sourceShotId }) => sourceShotId)).toEqual(['shot-4', 'shot-2'])
  expect(merged?.shotLinks).toHaveLength(2)
})

test('units that are no longer neighbours are not merged as such', () => {
  expect(merge(createScript(), { targetId: 'shot-1', sourceId: 'shot-3' })).toBeUndefined()
})

test('split units have the ids of their shots, and share no production shot', () => {
  const split = splitShotUnit(merge(createScript(), { targetId: 'shot-1', sourceId: 'shot-2' })!, 'shot-1', freshId)
  expect(idsOf(split)).toEqual(['shot-1', 'shot-2', 'shot-3', 'shot-4'])
  expect(split?.shots.slice(0, 2).map(({ productionShotId }) => productionShotId)).toEqual(['stored-1', undefined])
})

test('a segment that has left the unit of its id never gives that id to a second unit', () => {
  const merged = merge(createScript(), { targetId: 'shot-1', sourceId: 'shot-2' })!
  const moved = moveGeneratedScriptTimelineSegment(merged, { shotId: 'shot-1', segmentIndex: 0 }, { shotId: 'shot-3', segmentIndex: 0 })!
  expect(idsOf(splitShotUnit(moved, 'shot-3', freshId))).toEqual(['shot-1', 'fresh', 'shot-3', 'shot-4'])
  expect(idsOf(merge(moved, { targetId: 'shot-3', sourceId: 'shot-4', position: 'after' }))).toEqual(['shot-1', 'fresh'])
})

test('split units are as long as a clip can be made, and as long in the cut as before', () => {
  const shots = [1, 2, 3].map((index) => createSampleShot({ index, editorialDurationSeconds: index * 2 - 0.5 }))
  const merged = merge(merge(createSampleScript(shots), { targetId: 'shot-1', sourceId: 'shot-2' })!, {
    targetId: 'shot-1',
    sourceId: 'shot-3',
  })!
  const split = splitShotUnit(merged, 'shot-1', freshId)
  expect(split?.shots.map((unit) => [unit.durationSeconds, unit.editorialDurationSeconds, unit.timelineSegments?.[0]?.endSeconds])).toEqual(
    [
      [4, 1.5, 4],
      [4, 3.5, 4],
      [5.5, 5.5, 5.5],
    ],
  )
})

test('a shot without a plan opens and ends in no state of the clip that it was a part of', () => {
  const planned = [1, 3].map((index) =>
    createSampleShot({ index, directorPlan: { openingFrame: `${index} opens`, closingFrame: `${index} ends` } }),
  )
  const added = createSampleShot({ index: 2, directorPlan: {} })
  const script = createSampleScript([planned[0]!, added, planned[1]!])
  const pair = merge(script, { targetId: 'shot-1', sourceId: 'shot-2' })!
  const all = merge(pair, { targetId: 'shot-1', sourceId: 'shot-3', position: 'after' })!
  const framesOf = (split: GeneratedScript | undefined) =>
    split?.shots.map(resolveGeneratedScriptShotDirectorPlan).map(({ openingFrame, closingFrame }) => [openingFrame, closingFrame])
  const frames = [
    ['1 opens', '1 ends'],
    ['', ''],
    ['3 opens', '3 ends'],
  ]
  expect([pair, all].map((merged) => framesOf(splitShotUnit(merged, 'shot-1', freshId)))).toEqual([frames, frames])
})
