/*
 * Checks that the shared file input serves one choice at a time, and that a file's name, or its
 * type where the name says nothing, decides what it becomes on the canvas. No chooser is really
 * opened: the click is mocked, and the user's answer is played by setting the input's files and
 * dispatching an event on it.
 */
import { expect, test, vi } from 'vitest'
import { getCanvasFileInput, pickCanvasFiles } from './canvas-file-picker'
import { CANVAS_MEDIA_FILE_ACCEPT, classifyCanvasFile } from './canvas-file-types'

/** What the user does in the system's file chooser. */
function answer(...names: string[]) {
  const input = getCanvasFileInput()
  const transfer = new DataTransfer()
  for (const name of names) transfer.items.add(new File(['x'], name))
  input.files = transfer.files
  input.dispatchEvent(new Event(names.length > 0 ? 'change' : 'cancel'))
}

test('one choice is open at a time, and every file can be chosen again', async () => {
  // The mock lasts for the whole test, so the refused pick shows as a click that never came.
  const click = vi.spyOn(getCanvasFileInput(), 'click').mockImplementation(() => {})
  const first = pickCanvasFiles()
  expect(await pickCanvasFiles()).toEqual([])
  expect(click).toHaveBeenCalledOnce()
  answer('a.png', 'b.png')
  expect((await first).map(({ name }) => name)).toEqual(['a.png', 'b.png'])

  const sound = pickCanvasFiles({ accept: CANVAS_MEDIA_FILE_ACCEPT.audio, multiple: false })
  expect(getCanvasFileInput()).toMatchObject({ accept: '.mp3,.wav,.m4a,.aac,.flac,.ogg,audio/*', multiple: false, value: '' })
  answer()
  expect(await sound).toEqual([])
})

test.each([
  ['Story.MD', '', 'novel'],
  ['SHOTS.CSV', 'text/csv', 'spreadsheet'],
  ['a.b.jpeg', '', 'media'],
  ['recording', 'audio/ogg', 'media'],
  ['notes', '', undefined],
  ['notes.', '', undefined],
  ['archive.zip', 'application/zip', undefined],
])('%s (%s) becomes %s', (name, type, expected) => {
  expect(classifyCanvasFile({ name, type })).toBe(expected)
})
