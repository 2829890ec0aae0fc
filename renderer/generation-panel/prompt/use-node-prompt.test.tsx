/*
 * Checks in a real editor context that a script's prompt follows its connected node and the nodes
 * it can mention, while unrelated changes cause no render. It counts renders around changes that
 * must not matter, then renames both nodes and expects the new names.
 */
import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { createSampleConnection, createSampleWindow } from '#schema/canvas/sample-canvas'
import { I18nProvider } from '../../foundation/texts/i18n'
import { EditorContext } from '../../workbench/editor/editor-context'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { useInputGraph, useNodePrompt } from './use-node-prompt'

test('the prompt of a script follows the nodes that it can draw on, and isn’t drawn again for anything else', async () => {
  const script = createSampleWindow({ id: 'script', type: 'script' })
  const story = createSampleWindow({ id: 'story', title: 'Chapter one' })
  const picture = createSampleWindow({ id: 'picture', type: 'image-generation', title: 'Lantern' })
  // Only the story is connected. The picture can't appear among the inputs, so “Lantern” has to
  // come from the mention options, and the test covers both routes.
  const editor = createTestEditor({ windows: [story, script, picture], connections: [createSampleConnection('story', 'script')] })
  let renders = 0
  const { result, act } = await renderHook(
    () => {
      renders++
      return useNodePrompt(script, useInputGraph('script'))
    },
    {
      wrapper: ({ children }) => (
        <I18nProvider>
          <EditorContext value={editor}>{children}</EditorContext>
        </I18nProvider>
      ),
    },
  )
  const change = (id: string, patch: Partial<CanvasWindow>) =>
    act(() => void editor.updateWindow(id, (window) => ({ ...window, ...patch })))
  const shown = () => [...result.current.inputs.map(({ title }) => title), ...result.current.options.map(({ label }) => label)]
  expect(shown()).toEqual(expect.arrayContaining(['Chapter one', 'Lantern']))

  // The count is taken after mounting, so the test doesn't depend on how many renders that needs.
  // Moving the picture or changing its status must leave it as it is.
  const before = renders
  await change('picture', { x: 900 })
  await change('picture', { data: { status: 'processing' } })
  expect(renders).toBe(before)

  await change('picture', { title: 'Lamp' })
  await change('story', { title: 'Chapter two' })
  expect(shown()).toEqual(expect.arrayContaining(['Chapter two', 'Lamp']))
})
