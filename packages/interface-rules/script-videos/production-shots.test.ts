import { expect, test } from 'vitest'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import type { ShotRecord } from '#schema/production/shots/shot'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { carryProductionShotChange, generatedScriptToShotInputs } from '#schema/canvas/production-shots'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { editScript } from '#schema/scripts/shots/storyboard-edits'
import { createShotVideoPromptContext } from '#schema/canvas/script-videos/prompt-context'

const SPOKEN = { dialogueOrNarration: '林夏：是谁？', speechMode: 'dialogue', emotionChange: '警惕' } as const
const USERS = { finalPrompt: '门开了。', finalPromptSource: 'user', finalPromptStatus: 'ready' } as const

/** A script of one shot, after its production shot was edited in the store. */
function editInStore(fields: Partial<GeneratedScriptShot>, edit: Partial<ShotRecord> = {}) {
  const script = createSampleScript([createSampleShot({ index: 1, ...fields })])
  const [input] = generatedScriptToShotInputs(script)
  const stored = { ...input!, id: 'stored' }
  const edited = { ...stored, ...edit }
  const [before, after] = [script.shots[0]!, carryProductionShotChange(script, 'shot-1', stored, edited).shots[0]!]
  return { before, after, input, context: createShotVideoPromptContext(script, before) }
}

test("a user's prompt says all: the shot's line, mood and camera are not sent", () => {
  const { input, context } = editInStore({ ...SPOKEN, ...USERS })
  expect(input).toMatchObject({ prompt: '门开了。', dialogue: null, emotion: null, generationContract: { audio: { speech: false } } })
  expect(input?.camera).toEqual({})
  expect(Object.keys(context).sort()).toEqual(['storyTitle', 'visualDescription'])
})

test('a shot that nobody edited in the store only learns its production shot', () => {
  const { before, after } = editInStore(SPOKEN)
  expect(after).toMatchObject({ ...before, productionShotId: 'stored' })
})

test('an edit of one camera member leaves the others, also where none was sent', () => {
  const { after } = editInStore(USERS, { camera: { movement: '快速推进' } })
  expect(after).toMatchObject({ cameraMotion: '快速推进', shotSize: '中景', lightingMood: '冷蓝雨夜' })
})

test('edited fields reach the script, but a cleared duration does not', () => {
  const { after } = editInStore(SPOKEN, { prompt: '改过了', dialogue: null, durationSeconds: null })
  expect(after).toMatchObject({ finalPrompt: '改过了', finalPromptSource: 'user', durationSeconds: 6 })
  expect(after.dialogueOrNarration).toBeUndefined()
})

test.each([
  { name: 'what an agent changes beside a prompt that was written by hand leaves that as it is', edit: {}, status: 'ready' },
  { name: 'a prompt that still speaks the former line is out of date', fields: { finalPrompt: '“是谁？”门开了。' }, status: 'stale' },
  { name: 'a prompt that was composed from the shot is out of date', fields: { finalPromptSource: 'optimized' }, status: 'stale' },
  { name: 'what the user has changed since stays out of date', edit: { lightingMood: '正午' }, status: 'stale' },
] as const)('$name', ({ fields = {}, edit = {}, status }) => {
  const shots = ['shot-1', 'shot-2'].map((id, at) => createSampleShot({ id, index: at + 1, ...SPOKEN, ...USERS, ...fields }))
  const script = editScript(createSampleScript(shots), (before) => updateShot(before, 'shot-1', () => edit))
  const stored = { ...generatedScriptToShotInputs(script)[0]!, id: 'stored', dialogue: SPOKEN.dialogueOrNarration }
  const changed = { ...stored, durationSeconds: 9, emotion: '平静', camera: { movement: '快速推进' }, dialogue: '林夏：你好。' }
  const after = carryProductionShotChange(script, 'shot-1', stored, changed)
  expect(after.shots[0]).toMatchObject({ durationSeconds: 9, cameraMotion: '快速推进', finalPromptStatus: status })
})
