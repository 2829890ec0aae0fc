import { expect, test } from 'vitest'
import { resolveScriptShotPlan, type ShotPlanningInput } from './shot-plan'

const novel = '雨 夜\n'.repeat(500)
const bySource = { source: 'source_scale', recommendedShotCount: 5, minimumShotCount: 0, hardShotCount: false }

const cases: { input: ShotPlanningInput; expected: object }[] = [
  { input: {}, expected: bySource },
  { input: { shotPlanningMode: 'by-chapter' as never }, expected: bySource },
  { input: { sourceText: ' \n' }, expected: { ...bySource, recommendedShotCount: 8 } },
  {
    input: { shotPlanningMode: 'fixed', targetShotCount: 12, targetDurationSeconds: 60 },
    expected: { source: 'explicit_shot_count', recommendedShotCount: 12, minimumShotCount: 12, maximumShotCount: 12, hardShotCount: true },
  },
  {
    input: { shotPlanningMode: 'range', minimumShotCount: 4, maximumShotCount: 3 },
    expected: { source: 'explicit_shot_count', recommendedShotCount: 4, minimumShotCount: 3, maximumShotCount: 4, hardShotCount: true },
  },
  { input: { shotPlanningMode: 'range', minimumShotCount: 4, maximumShotCount: null }, expected: bySource },
  { input: { shotPlanningMode: 'range', minimumShotCount: 3.5, maximumShotCount: 501 }, expected: bySource },
  {
    input: { shotPlanningMode: 'duration', targetDurationSeconds: 60.4 },
    expected: {
      source: 'target_duration',
      recommendedShotCount: 24,
      minimumShotCount: 20,
      maximumShotCount: 27,
      targetDurationSeconds: 60,
      minimumTotalDurationSeconds: 54,
      maximumTotalDurationSeconds: 66,
      hardShotCount: true,
    },
  },
  { input: { shotPlanningMode: 'duration', targetDurationSeconds: 10 }, expected: bySource },
  { input: { shotPlanningMode: 'auto', targetDurationSeconds: 60 }, expected: bySource },
]
for (const { input, expected } of cases) {
  test(`plans for ${JSON.stringify(input)}`, () => expect(resolveScriptShotPlan({ sourceText: novel, ...input })).toEqual(expected))
}
