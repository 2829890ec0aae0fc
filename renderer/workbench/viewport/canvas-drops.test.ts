/*
 * Checks which drags the canvas accepts, and what an accepted drop does to the document or hands
 * to the importer. The drops are real DOM events with a filled DataTransfer, so defaultPrevented
 * tells whether a handler has claimed one.
 */
import type { DragEvent } from 'react'
import { expect, test, vi } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { writeWorldAssetDragData } from '../../library/worlds/world-asset-drag'
import { createTestEditor } from '../editor/test-editor'
import { classifyCanvasDrop } from './classify-canvas-drop'

/**
 * The event must be cancelable, or preventDefault would have no effect and defaultPrevented would
 * stay false. The cast is for the types alone: the handlers get a DOM event, not one of React's.
 */
function drop(fill: (transfer: DataTransfer) => void) {
  const dataTransfer = new DataTransfer()
  fill(dataTransfer)
  const event = new window.DragEvent('drop', { dataTransfer, cancelable: true })
  return event as unknown as DragEvent<HTMLElement>
}

/**
 * Object.assign writes the mock onto the editor itself, not onto a copy, so a handler that looks
 * up importCanvasDrop when it is called finds the mock.
 */
function openEditor() {
  const editor = createTestEditor({
    windows: [createSampleWindow({ id: 'text' }), createSampleWindow({ id: 'image', type: 'image-generation', x: 900 })],
  })
  const importCanvasDrop = vi.fn(async () => {})
  return { editor: Object.assign(editor, { importCanvasDrop }), importCanvasDrop }
}

// An asset wins over files in the same drag, and HTML makes a drag count even beside plain text.
// Plain text alone has no class.
test.each([
  { types: ['Files', 'asset'], expected: 'world_asset' },
  { types: ['text/plain', 'text/html'], expected: 'external_content' },
  { types: ['text/plain'], expected: undefined },
])('a drag of $types is $expected', ({ types, expected }) => {
  expect(classifyCanvasDrop(types, 'asset')).toBe(expected)
})

test('files and web content are brought in where they are dropped, and plain text is left alone', () => {
  const { editor, importCanvasDrop } = openEditor()
  const file = new File(['x'], 'boat.png', { type: 'image/png' })
  const files = drop((transfer) => transfer.items.add(file))
  editor.handleCanvasDrop(files, { x: 7, y: 8 })
  const link = drop((transfer) => transfer.setData('text/uri-list', 'https://example.org/boat.png'))
  editor.handleCanvasDrop(link, { x: 0, y: 0 })
  const text = drop((transfer) => transfer.setData('text/plain', 'A boat'))
  editor.handleCanvasDrop(text)
  const empty = { files: [], html: '', uriList: '', plainText: '', downloadUrl: '' }
  expect(importCanvasDrop.mock.calls).toEqual([
    [
      { ...empty, files: [file] },
      { x: 7, y: 8 },
    ],
    [
      { ...empty, uriList: 'https://example.org/boat.png' },
      { x: 0, y: 0 },
    ],
  ])
  // The order is that of the array: the files and the link are claimed, the text is not.
  expect([files, link, text].map(({ defaultPrevented }) => defaultPrevented)).toEqual([true, true, false])
})

// Both targets get a new node from the asset, but only the image node is of a type that takes
// references, so only it is connected.
test.each([
  { target: 'image', connected: 1 },
  { target: 'text', connected: 0 },
])('an asset of a world that is dropped on the $target node gets $connected connections', ({ target, connected }) => {
  const { editor } = openEditor()
  const asset = { worldId: 'world', entityId: 'lin', kind: 'character', name: 'Lin' }
  const event = drop((transfer) => writeWorldAssetDragData(transfer, asset))
  editor.handleWorldAssetDropOnWindow(event, editor.documentRef.current.windows.find(({ id }) => id === target)!)
  const { windows, connections } = editor.documentRef.current
  expect(windows.at(-1)).toMatchObject({ type: 'world-asset', data: asset })
  expect(connections).toHaveLength(connected)
  // Files dropped on a node stay unclaimed there, so that the canvas can still take them.
  const files = drop((transfer) => transfer.items.add(new File([], 'a.png')))
  editor.handleWorldAssetDropOnWindow(files, windows[0]!)
  expect(files.defaultPrevented).toBe(false)
})
