/*
 * Checks that an editor has one open question at a time, and that a replaced or cancelled question
 * resolves to false.
 */
import { expect, test } from 'vitest'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { worldBinding, worldBindingFlow } from './world-binding'

test('a new question for a world answers the earlier one, and begins afresh', async () => {
  const editor = createTestEditor()
  const binding = worldBinding(editor)
  const first = binding.requestWorldSelect('script')
  // Gives the first question a name and a later step, so that anything carried over would show in
  // the second.
  binding.nameNewWorld('Harbour')
  const second = binding.requestWorldSelect()
  expect(await first).toBe(false)
  // toEqual ignores undefined fields, so the absent scriptWindowId needs no mention.
  expect(worldBindingFlow.get(editor)).toEqual({ id: expect.any(String), step: 'world' })
  binding.cancel()
  expect(await second).toBe(false)
  expect(worldBindingFlow.get(editor)).toBeNull()
})
