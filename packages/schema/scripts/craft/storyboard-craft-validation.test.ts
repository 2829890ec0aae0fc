import { expect, test } from 'vitest'
import type { GeneratedScriptShot } from '../../production/generated-script'
import { createLighthouseScript, createSampleScript, createSampleShot } from '../sample-scripts'
import { isAbstractDramaticPurpose, validateStoryboardCraft } from './storyboard-craft-validation'

const sound: Partial<GeneratedScriptShot> = {
  editorialDurationSeconds: 4,
  acceptanceCriteria: '门被推开',
  directorPlan: {
    actionProgression: '[0-2秒] 走近\n[2-5秒] 推门\n[5-6秒] 停住',
    dramaticPurpose: '林夏开口拦住陈伯',
    infoPayload: '门开了',
    propContinuity: '灯笼挂在门边',
  },
}
const plan = sound.directorPlan

const listCodes = (shot: Partial<GeneratedScriptShot>) =>
  validateStoryboardCraft(createSampleScript([createSampleShot({ index: 1, ...sound, ...shot })])).map((issue) => issue.code)

const cases: { name: string; shot: Partial<GeneratedScriptShot>; expected: string[] }[] = [
  { name: 'nothing in a sound shot', shot: {}, expected: [] },
  { name: 'a missing length in the cut', shot: { editorialDurationSeconds: undefined }, expected: ['missing_editorial_duration'] },
  { name: 'a cut that is too short', shot: { editorialDurationSeconds: 0.5 }, expected: ['editorial_duration_out_of_range'] },
  {
    name: 'a long silent shot',
    shot: { durationSeconds: 12 },
    expected: ['unstructured_action_progression', 'overlong_generation_unit'],
  },
  { name: 'light that is no light', shot: { lightingMood: 'soft' }, expected: ['abstract_lighting_mood'] },
  {
    name: 'window light in a street',
    shot: { lightingMood: '窗光', directorPlan: { ...plan, sceneLocation: '老城街道' } },
    expected: ['outdoor_window_light'],
  },
  {
    name: 'English terms',
    shot: { cameraMotion: '缓慢push-in', visualDescription: '林夏的 POV' },
    expected: ['english_technical_leak', 'english_technical_leak'],
  },
  {
    name: 'no fault in the English camera of a Japanese shot',
    shot: { cameraMotion: 'Slow push-in', visualDescription: '美咲が笑う' },
    expected: [],
  },
  { name: 'no English term in what a character says', shot: { visualDescription: '她喊“slow motion!”' }, expected: [] },
  { name: 'too much at once', shot: { visualDescription: '走，'.repeat(10) }, expected: ['single_info_overload_risk'] },
  {
    name: 'an unwritten shot',
    shot: { acceptanceCriteria: '', directorPlan: { actionProgression: plan?.actionProgression } },
    expected: ['abstract_dramatic_purpose', 'missing_acceptance_criteria', 'missing_info_payload', 'missing_prop_state'],
  },
]
for (const { name, shot, expected } of cases) test(`finds ${name}`, () => expect(listCodes(shot)).toEqual(expected))

test('tells what it found where', () => {
  const shots = Array.from({ length: 7 }, (_, position) =>
    createSampleShot({
      index: position + 1,
      ...sound,
      cameraMotion: position === 0 ? '固定镜头' : position === 3 ? '镜头push-in' : '推进',
    }),
  )
  expect(validateStoryboardCraft(createSampleScript(shots))).toEqual([
    {
      code: 'mechanical_generation_duration',
      severity: 'warning',
      message: 'All 7 shots use the same generation duration (6s); generation length should vary by action density.',
    },
    {
      code: 'english_technical_leak',
      severity: 'error',
      message: 'Shot 4 cameraMotion still contains English technical term "push-in".',
      shotId: 'shot-4',
      shotIndex: 4,
      field: 'cameraMotion',
    },
    {
      code: 'camera_motion_overuse',
      severity: 'warning',
      message: '6/7 shots use camera movement; default should be locked camera unless motion is story-required.',
    },
  ])
})

test('has no English terms to find in an English storyboard', () => {
  const issues = validateStoryboardCraft(createLighthouseScript())
  expect(issues.filter((issue) => issue.code === 'english_technical_leak')).toEqual([])
})

const purposes = [
  { purpose: '营造林夏转身的瞬间', expected: true },
  { purpose: '用压迫感逼林夏转身', expected: false },
  { purpose: '带来压迫感', expected: true },
  { purpose: 'Mara decides to stay', expected: false },
]
for (const { purpose, expected } of purposes) {
  test(`calls “${purpose}” ${expected ? 'abstract' : 'concrete'}`, () => expect(isAbstractDramaticPurpose(purpose)).toBe(expected))
}
