import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { createOperationWriter } from './operation-writer'

const EDIT = { mode: 'edit', sourceBlobHash: '', preserveOtherContent: false } as const

function chooseEdit() {
  const editor = createTestEditor({
    windows: [createSampleWindow({ id: 'clip', type: 'video-generation', data: { videoDurationSeconds: 10 } })],
  })
  const write = createOperationWriter(editor, 'clip')
  write(EDIT)
  const measure = () => write({ ...EDIT, sourceBlobHash: `sha256:${'a'.repeat(64)}` }, { connectionId: 'line', duration: 8 })
  return { editor, measure, read: () => editor.documentRef.current.windows[0]!.data }
}

test('one undo takes back an edit together with the source that was measured for it', () => {
  const { editor, measure, read } = chooseEdit()
  measure()
  expect(read().videoDurationSeconds).toBe(8)
  editor.undo()
  expect(read()).toEqual({ videoDurationSeconds: 10 })
})

test('a source that turns up later does not stand in the way of undo', () => {
  const { editor, measure, read } = chooseEdit()
  editor.updateWindowData('clip', { prompt: 'Rain' })
  measure()
  editor.undo()
  expect(read().prompt).toBeUndefined()
})
