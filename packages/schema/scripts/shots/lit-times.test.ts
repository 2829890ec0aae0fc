import { expect, test } from 'vitest'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { resolveGeneratedScriptEditorialShots } from '../../production/shots/editorial-shots'
import { tellAgeOfLight } from '../../production/shots/times-of-day'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { planShotMerge } from './shot-arrangement'
import { createSegmentTextPatch } from './shot-patches'
import { updateShot } from './shot-updates'
import { editScript } from './storyboard-edits'
import { deleteRow, insertRow, moveRow } from './storyboard-rows'
import { attachSingleShotTimeline } from './timeline-segment'

const planFor = (time: string): Partial<GeneratedScriptShot> => ({ directorPlan: { sceneLocation: `Exterior, wood, ${time}` } })
const [MORNING, NOON] = [planFor('morning'), planFor('noon')]

const light = (script: GeneratedScript, lightingMood: string) =>
  editScript(script, (before) => updateShot(before, before.shots[0]!.id, () => ({ lightingMood })))

const cases = [
  { planned: 'Exterior, wood, May morning', lit: 'White morning sun', light: 'Red evening sun', now: 'Exterior, wood, May evening' },
  { planned: 'Exterior, wood, May morning', lit: 'White morning sun', light: 'Pale moonlight', now: 'Exterior, wood, May night' },
  { planned: '外景，渡口，初夏清晨', lit: '清晨的白光', light: '夕阳斜照', now: '外景，渡口，初夏黄昏' },
  { planned: '外景，渡口，午夜', lit: '午夜的冷光', light: '清晨的白光', now: '外景，渡口，清晨' },
  // Chinese writes "towards" as Japanese does "morning".
  { planned: '外景，渡口，黄昏', lit: '黄昏的红光', light: '灯光朝画右照去', now: '外景，渡口，黄昏' },
  { planned: '屋外、渡し場、夜半', lit: '夜の青い光', light: '朝の白い光', now: '屋外、渡し場、夜半' },
  { planned: '屋外、芝の浜、夜明け', lit: '夜明けの青い光', light: '真昼の白い光', now: '屋外、芝の浜、昼' },
  { planned: 'Exterior, wood, night', lit: 'Moonlight', light: 'A lantern from the left', now: 'Exterior, wood, night' },
  {
    planned: 'Interior, hut, night',
    lit: 'Moonlight',
    light: 'Firelight, the evening blue behind it, then night',
    now: 'Interior, hut, night',
  },
  { planned: 'Exterior, wood', lit: '', light: 'Moonlight', now: 'Exterior, wood' },
  // A morning has daylight, too, and a night has none.
  { planned: 'Exterior, wood, morning', lit: 'White morning sun', light: 'Soft daylight', now: 'Exterior, wood, morning' },
  { planned: 'Exterior, wood, night', lit: 'A night without stars', light: 'Soft daylight', now: 'Exterior, wood, daytime' },
]
test.each(cases)('a shot planned for "$planned" that is lit by "$light" plays when it is lit so', ({ planned, lit, light: given, now }) => {
  const row = createSampleShot({ index: 1, lightingMood: lit, directorPlan: { sceneLocation: planned } })
  const script = createSampleScript([attachSingleShotTimeline(row)], { editorialShots: [row] })
  const readTimes = ({ shots, editorialShots = [] }: GeneratedScript) =>
    [shots[0]!, shots[0]!.timelineSegments![0]!, editorialShots[0]!].map((played) => played.directorPlan?.sceneLocation)
  const changed = light(script, given)
  expect(readTimes(changed)).toEqual([now, now, now])
  expect(readTimes(light(changed, lit))).toEqual([planned, planned, planned])
})

test('where light and plan tell different times of day, the one that was written last counts', () => {
  const row = createSampleShot({ index: 1, lightingMood: 'Green light', directorPlan: { sceneLocation: 'Exterior, wood, May morning' } })
  const other = createSampleShot({ index: 2, lightingMood: 'White sun' })
  const given = createSampleScript([attachSingleShotTimeline(row), attachSingleShotTimeline(other)], { editorialShots: [row, other] })
  const plan = (script: GeneratedScript, sceneLocation: string) =>
    editScript(script, (before) => updateShot(before, before.shots[0]!.id, () => ({ directorPlan: { sceneLocation } })))
  const readOldLights = ({ shots, editorialShots = [] }: GeneratedScript) =>
    [shots[0]!, shots[0]!.timelineSegments![0]!, editorialShots[0]!].map(({ litFor }) => litFor)
  const [morning, none] = [Array(3).fill('Exterior, wood, May morning'), Array(3).fill(undefined)]

  const atNight = plan(given, 'Exterior, wood, night')
  expect(readOldLights(atNight)).toEqual(morning)
  expect(readOldLights(plan(atNight, 'Exterior, wood, noon'))).toEqual(morning)
  expect(readOldLights(plan(atNight, 'Exterior, wood, May morning'))).toEqual(none)
  expect(readOldLights(light(atNight, 'A lantern'))).toEqual(none)
  expect(readOldLights(light(given, 'Moonlight'))).toEqual(morning)
})

test.each([
  { name: 'of an earlier version', edits: [], told: {} },
  { name: 'that is lit anew', edits: [{ lightingMood: 'Moonlight on snow' }], told: { isLitAnew: true } },
  {
    name: 'that is lit anew, and planned again',
    edits: [{ lightingMood: 'Moonlight on snow' }, NOON],
    told: { litFor: 'Exterior, wood, morning' },
  },
  { name: 'that is planned again, and back', edits: [NOON, MORNING], told: {} },
])('a shot in moonlight that is planned for the morning, $name, tells a model whether its light is older', ({ edits, told }) => {
  const row = createSampleShot({ index: 1, lightingMood: 'Moonlight', ...MORNING })
  const given = createSampleScript([attachSingleShotTimeline(row)], { editorialShots: [row] })
  const edit = (script: GeneratedScript, patch: Partial<GeneratedScriptShot>) =>
    editScript(script, (before) => updateShot(before, before.shots[0]!.id, () => patch))
  expect(tellAgeOfLight(edits.reduce<GeneratedScript>(edit, given).shots[0]!)).toEqual(told)
})

test('a shot that comes back into its clip has its old light still', () => {
  const rows = ['a', 'b', 'c'].map((id, at) => createSampleShot({ id, index: at + 1, lightingMood: 'Green light', ...MORNING }))
  const start = createSampleScript(
    rows.map((row) => attachSingleShotTimeline(row)),
    { editorialShots: rows },
  )
  const merge = (targetId: string, sourceId: string) => (script: GeneratedScript) =>
    planShotMerge(script, { targetId, sourceId }, () => 'new')?.script
  const joined = [merge('a', 'b'), merge('a', 'c')].reduce(editScript, start)
  const atNight = editScript(joined, (script) => moveRow(script, 'b', 'Exterior, wood, night'))
  const row = resolveGeneratedScriptEditorialShots(atNight)[1]!
  const back = [(script: GeneratedScript) => deleteRow(script, 'b'), (script: GeneratedScript) => insertRow(script, row, 'a')].reduce(
    editScript,
    atNight,
  )
  const readLights = ({ shots }: GeneratedScript) => shots.map(({ timelineSegments = [] }) => timelineSegments.map(({ litFor }) => litFor))
  expect(readLights(back)).toEqual([[undefined, 'Exterior, wood, morning', undefined]])
})

test.each([
  { placed: ['Exterior, beach, night'], others: 'night' },
  { placed: ['Exterior, beach, noon', 'Exterior, inn, evening'], others: 'evening' },
  { placed: ['Exterior, beach, night, snow'], others: 'night', isUnnamed: true },
])('light that was chosen for one shot of a clip stays where the clip plays at $placed.0', ({ placed, others, isUnnamed }) => {
  const joined = joinNights()
  for (const lit of [0, 1, 2]) {
    const moved = placed.reduce(planClip, lightRow(joined, lit, 'Pale sunrise'))
    const times = [0, 1, 2].map((at) => (at === lit && !isUnnamed ? 'sunrise' : others))
    const ages = [0, 1, 2].map((at) => at === lit)
    const rows = moved.shots[0]!.timelineSegments!
    expect(rows.map(({ directorPlan }) => directorPlan?.sceneLocation?.split(', ')[2])).toEqual(times)
    expect(rows.map((row) => tellAgeOfLight(row).isLitAnew === true)).toEqual(ages)
  }
})

test('it ends with the former light, and where the Place tells the time of each shot', () => {
  const joined = joinNights()
  const lit = lightRow(joined, 1, 'Pale sunrise')
  expect(lightRow(lit, 1, 'Moonlight').shots[0]!.timelineSegments).toEqual(joined.shots[0]!.timelineSegments)
  const [, second] = planClip(lit, 'Exterior, wood, noon; Exterior, wood, evening; Exterior, wood, noon').shots[0]!.timelineSegments!
  expect([second!.directorPlan?.sceneLocation, second!.litFor]).toEqual(['Exterior, wood, evening', 'Exterior, wood, sunrise'])
})

test('light of the planned time is chosen where the picture before tells another one', () => {
  const joined = joinNights()
  const atNoon = editClip(joined, (unit) =>
    createSegmentTextPatch(joined, unit, 0, { field: 'visualDescription', text: 'At noon Nora waits in the wood.', mentionRefs: [] }),
  )
  const ages = [joined, atNoon].map((script) => tellAgeOfLight(lightRow(script, 1, 'Pale moonlight').shots[0]!.timelineSegments![1]!))
  expect(ages).toEqual([{}, { isLitAnew: true }])
})

/** Three shots in one clip. */
function joinNights(): GeneratedScript {
  const rows = ['a', 'b', 'c'].map((id, at) => createSampleShot({ id, index: at + 1, lightingMood: 'Moonlight', ...planFor('night') }))
  const start = createSampleScript(
    rows.map((row) => attachSingleShotTimeline(row)),
    { editorialShots: rows },
  )
  const merge = (sourceId: string) => (script: GeneratedScript) => planShotMerge(script, { targetId: 'a', sourceId }, () => 'new')?.script
  return [merge('b'), merge('c')].reduce(editScript, start)
}

const editClip = (script: GeneratedScript, patch: (unit: GeneratedScriptShot) => Partial<GeneratedScriptShot>) =>
  editScript(script, (before) => updateShot(before, before.shots[0]!.id, patch))

const lightRow = (script: GeneratedScript, row: number, text: string) =>
  editClip(script, (unit) => createSegmentTextPatch(script, unit, row, { field: 'lightingMood', text, mentionRefs: [] }))

const planClip = (script: GeneratedScript, sceneLocation: string) =>
  editClip(script, ({ directorPlan }) => ({ directorPlan: { ...directorPlan, sceneLocation } }))
