// Groups and checks a storyboard of 300 shots, against a structured clone of it. Run with `npm run bench scripts`.
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { createScriptShotGroupingRequest, materializeScriptShotGrouping } from '#schema/scripts/grouping/shot-grouping'
import { readScriptShotGroupingPlan } from '#schema/scripts/grouping/shot-grouping-plan'
import { applyStoryboardCraftPipeline } from '#schema/scripts/craft/storyboard-craft'
import { validateStoryboardCraft } from '#schema/scripts/craft/storyboard-craft-validation'

const SHOT_COUNT = 300
const ROUNDS = 40

/**
 * The lengths run through 2, 3, 4 and 5 seconds, and every third shot has a line of dialogue: 100
 * of the 300.
 */
const script = createSampleScript(
  Array.from({ length: SHOT_COUNT }, (_, position) =>
    createSampleShot({
      index: position + 1,
      editorialDurationSeconds: 2 + (position % 4),
      visualDescription: `第 ${position + 1} 镜：林夏穿过雨巷，灯笼的光在石阶上晃动，镜头缓慢push-in。`,
      dialogueOrNarration: position % 3 === 0 ? '陈伯：孩子，雨大了，进屋吧。' : undefined,
      speechMode: position % 3 === 0 ? 'dialogue' : 'none',
      requiredAssetNames: ['林夏', '雨巷'],
      directorPlan: { sceneLocation: '雨巷', actionProgression: '[0-2秒] 走近\n[2-5秒] 停步回望\n[5-6秒] 站定' },
    }),
  ),
)
/**
 * 75 groups of four shots in a row, so that each shot is named exactly once: group 0 has shots 1
 * to 4, and group 74 has 297 to 300. The number of shots must stay divisible by 4, or the last
 * ones would be in no group.
 */
const plan = readScriptShotGroupingPlan({
  groups: Array.from({ length: SHOT_COUNT / 4 }, (_, group) => ({
    segments: Array.from({ length: 4 }, (_value, position) => ({ sourceShotIndex: group * 4 + position + 1 })),
  })),
})

// Runs while the module loads, so the script and the plan have to be made above.
compare('group a script', group)
compare('complete and check a script', check)

function group() {
  createScriptShotGroupingRequest({ script, locale: 'zh' })
  // A refused plan would end early and look fast, so it stops the bench instead.
  if (!materializeScriptShotGrouping(script, plan)) throw new Error('The plan was refused.')
}

function check() {
  // The check gets what the pipeline returns and not the bare script, so the time covers both
  // steps, one after the other.
  validateStoryboardCraft(applyStoryboardCraftPipeline(script, {}))
}

/** Both take turns, so that whatever else the machine does slows down both. */
function compare(name: string, ours: () => void): void {
  const times = { ours: [] as number[], clone: [] as number[] }
  for (let round = 0; round < ROUNDS; round += 1) {
    times.ours.push(timeOf(ours))
    times.clone.push(timeOf(() => structuredClone(script)))
  }
  const [oursMs, cloneMs] = [median(times.ours), median(times.clone)]
  // Spreads the time over the shots: 3 ms for 300 shots is 10 µs each.
  const microseconds = (oursMs / SHOT_COUNT) * 1000
  console.log(`${name.padEnd(30)} ${microseconds.toFixed(0)} µs a shot, ${(oursMs / cloneMs).toFixed(1)} structured clones`)
}

function timeOf(work: () => void): number {
  // Collects before the clock starts, if Node exposes the collector, so that the garbage of the
  // other side isn't charged to this one.
  globalThis.gc?.()
  const start = performance.now()
  work()
  return performance.now() - start
}

function median(values: readonly number[]): number {
  // Leaves the given list as it is. Of 40 values it takes the one at index 20, the upper of the
  // two in the middle.
  return values.toSorted((first, second) => first - second)[values.length >> 1] ?? 0
}
