/*
 * Plays through a late press on Undo: a notice appears, its project is left and opened again with
 * newer text, and only then is the button pressed. Toasts are replaced by a spy, through which the
 * test gets hold of the button's handler.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { recordReplacedWork } from '#schema/canvas/replaced-work/index'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { appToast } from '../foundation/toasts'
import { createTestEditor } from '../workbench/editor/test-editor'
import { tellOverwrittenWork, useOverwrittenWorkNotice } from './overwritten-work-notice'

test('a notice from before the project was left takes nothing back that was written since it was opened again', async () => {
  const notices = vi.spyOn(appToast, 'info').mockReturnValue('')
  onTestFinished(() => notices.mockRestore())
  const replaced = recordReplacedWork('image-generation', { prompt: 'Mine' }, { prompt: 'Theirs' }, 'device')
  // Stands for one visit to the project: a fresh editor with the given prompt and the same record
  // of replaced work, registered by the hook under 'project'.
  const open = async (prompt: string) => {
    const editor = createTestEditor(
      createSampleDocument([createSampleWindow({ id: 'node', type: 'image-generation', data: { prompt, ...replaced } })]),
    )
    const { unmount } = await renderHook(() => useOverwrittenWorkNotice(editor, 'project', true))
    return { editor, unmount, read: () => editor.documentRef.current.windows[0]?.data.prompt }
  }
  const first = await open('Theirs')
  tellOverwrittenWork(first.editor, 'device', { windowId: 'node' })
  // The second argument of the latest toast carries the action, whose `onClick` is what the button
  // would run.
  const { onClick } = notices.mock.lastCall![1]!.action as unknown as { onClick: () => void }
  await first.unmount()

  const second = await open('Theirs, and more')
  onClick()
  await expect.poll(() => notices.mock.lastCall?.[0]).toBe('It was changed again since. Undo leads back to your version.')
  // Neither editor goes back to 'Mine': the first is no longer open, and the second holds a prompt
  // other than the recorded 'Theirs'.
  expect([first.read(), second.read()]).toEqual(['Theirs', 'Theirs, and more'])
})
