import { expect, test } from 'vitest'
import type { GeneratedScript } from '../../production/generated-script'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { materializeScriptShotGrouping } from '../grouping/shot-grouping'
import { readScriptShotGroupingPlan } from '../grouping/shot-grouping-plan'
import { moveGeneratedScriptTimelineSegment, retimeGeneratedScriptTimelineSegment } from './timeline-segments'

/** Units of rows that play three seconds each in clips of at least six. */
function groupRows(...groups: number[][]): GeneratedScript {
  const rows = groups.flat().map((index) => createSampleShot({ index, editorialDurationSeconds: 3, visualDescription: `第 ${index} 行` }))
  const plan = { groups: groups.map((indexes) => ({ segments: indexes.map((sourceShotIndex) => ({ sourceShotIndex })) })) }
  const script = materializeScriptShotGrouping(createSampleScript(rows), readScriptShotGroupingPlan(plan))
  if (!script) throw new Error('The rows could not be grouped.')
  return script
}

const describeUnits = (script: GeneratedScript | undefined) =>
  script?.shots.map(
    (unit) => `${unit.index}: ${unit.timelineSegments?.map((segment) => segment.sourceShotIndex).join()} for ${unit.durationSeconds} s`,
  )

test('lays the later segments behind one that got longer', () => {
  const [unit] = groupRows([1, 2]).shots
  const retimed = unit && retimeGeneratedScriptTimelineSegment({ ...unit, finalPrompt: '已有提示词', finalPromptStatus: 'ready' }, 0, 4)
  expect(retimed).toMatchObject({
    durationSeconds: 7,
    editorialDurationSeconds: 7,
    finalPrompt: '已有提示词',
    finalPromptStatus: 'stale',
    timelineSegments: [
      { startSeconds: 0, endSeconds: 4 },
      { startSeconds: 4, endSeconds: 7 },
    ],
  })
  for (const [index, seconds] of [
    [0, 0],
    [0, -1],
    [0, Number.NaN],
    [2, 3],
  ] as const) {
    expect(unit && retimeGeneratedScriptTimelineSegment(unit, index, seconds)).toBeUndefined()
  }
})

const moves = [
  { name: 'to its own place', source: ['shot-1', 0], target: ['shot-1', 1], units: undefined },
  { name: 'behind the last one', source: ['shot-1', 0], target: ['shot-1', 9], units: ['1: 2,1 for 6 s', '2: 3 for 6 s'] },
  { name: 'from a unit that it leaves empty', source: ['shot-3', 0], target: ['shot-1', 1], units: ['1: 1,3,2 for 9 s'] },
  { name: 'into a unit of one row', source: ['shot-1', 1], target: ['shot-3', 0], units: ['1: 1 for 3 s', '2: 2,3 for 6 s'] },
  { name: 'from a missing place', source: ['shot-1', 2], target: ['shot-3', 0], units: undefined },
] as const
for (const { name, source, target, units } of moves) {
  test(`moves a segment ${name}`, () => {
    const position = ([shotId, segmentIndex]: readonly [string, number]) => ({ shotId, segmentIndex })
    const moved = moveGeneratedScriptTimelineSegment(groupRows([1, 2], [3]), position(source), position(target))
    expect(describeUnits(moved)).toEqual(units)
  })
}

test('shows the texts of the one segment that a unit is left with', () => {
  const moved = moveGeneratedScriptTimelineSegment(
    groupRows([1, 2], [3]),
    { shotId: 'shot-1', segmentIndex: 0 },
    { shotId: 'shot-3', segmentIndex: 0 },
  )
  expect(moved?.shots).toMatchObject([
    { id: 'shot-1', visualDescription: '第 2 行', finalPromptStatus: 'stale' },
    { id: 'shot-3', visualDescription: '第 3 行', finalPromptStatus: 'stale' },
  ])
  expect(moved?.shotLinks).toHaveLength(1)
})
