import { expect, onTestFinished, test } from 'vitest'
import { applyCanvasChanges, type CanvasChanges } from '#schema/canvas/canvas-changes'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor, type TestEditor } from '../../workbench/editor/test-editor'
import { videoPromptPolishSlot } from '../../workbench/features/workbench-slots'
import { optimizePrompt } from './prompt-polish'

const RESULT = { prompt: 'Rain, at night', optimizedAt: '2026-01-01T00:00:00.000Z', provider: 'cloud', model: 'm' } as const

test.for(['stays', 'leaves'])('a polish that was paid for waits for its review when the user %s', async (whatTheUserDoes) => {
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'v', type: 'video-generation', data: { prompt: 'Rain' } })] })
  const readData = storeCanvas(editor)
  videoPromptPolishSlot.fill(() => async () => {
    editor.isClosed = whatTheUserDoes === 'leaves'
    return RESULT
  })(editor)

  await optimizePrompt(editor, 'v', 'Rain', undefined)
  expect(readData()).toMatchObject({
    prompt: 'Rain',
    promptOptimizationCandidate: RESULT.prompt,
    promptBeforeOptimization: 'Rain',
  })
})

const renamed = 'a polish is kept when a picture that the prompt mentions gets another name meanwhile, and the user %s'
test.for(['stays', 'leaves'])(renamed, async (whatTheUserDoes) => {
  const picture = createSampleWindow({ id: 'p', type: 'image-generation', title: 'sunset' })
  const promptMentionReferences = [{ id: 'image-node:p', label: 'sunset', source: 'image_node', windowId: 'p' }]
  const data = { prompt: 'Rain at @sunset', promptMentionReferences }
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'v', type: 'video-generation', data }), picture] })
  let readData = () => editor.documentRef.current.windows[0]?.data
  videoPromptPolishSlot.fill(() => async () => {
    editor.renameWindow('p', 'dusk')
    readData = storeCanvas(editor)
    editor.isClosed = whatTheUserDoes === 'leaves'
    return { ...RESULT, prompt: 'Heavy rain at @sunset' }
  })(editor)
  await optimizePrompt(editor, 'v', data.prompt, undefined)
  expect(readData()).toMatchObject({
    prompt: 'Rain at @dusk',
    promptOptimizationCandidate: 'Heavy rain at @dusk',
  })
})

/** Stores the canvas as it is now. The answer reads its first node: the stored one once the user has left. */
function storeCanvas(editor: TestEditor) {
  let stored: CanvasDocument = editor.documentRef.current
  const localStore = {
    getCanvasDocumentSnapshot: async () => ({ document: stored, revision: 1 }),
    saveCanvasChanges: async (_projectId: string, changes: CanvasChanges) => {
      stored = applyCanvasChanges(stored, changes)!
      return { saved: true }
    },
  }
  Object.defineProperty(window, 'tovan', { value: { localStore }, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  return () => (editor.isClosed ? stored : editor.documentRef.current).windows[0]?.data
}
