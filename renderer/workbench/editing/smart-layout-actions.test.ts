import { expect, test, vi } from 'vitest'
import type { CanvasNavigation } from '#canvas/canvas-navigator'
import { createSampleProduction } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../editor/test-editor'
import { isSmartLayoutPending } from './smart-layout-actions'
import { normalizeWorkbenchDocument } from '#interface-rules/canvas/normalize-canvas-document'

test('a discarded layout leaves no trace, but what was done since stays', () => {
  const document = normalizeWorkbenchDocument(createSampleProduction(20))
  const editor = createTestEditor(document)
  const places = () => editor.documentRef.current.windows.map(({ x, y }) => `${x} ${y}`)
  const before = places()
  const layOut = () => {
    editor.requestSmartLayout('canvas')
    editor.confirmSmartLayout()
    expect(places()).not.toEqual(before)
    expect(isSmartLayoutPending(editor.get())).toBe(true)
  }
  layOut()
  editor.discardSmartLayout()
  expect(places()).toEqual(before)
  expect(editor.get().historyState.canUndo).toBe(false)

  layOut()
  editor.updateWindow(document.windows[0]!.id, (window) => ({ ...window, title: 'Renamed' }))
  editor.discardSmartLayout()
  expect(places()).toEqual(before)
  expect(editor.documentRef.current.windows[0]?.title).toBe('Renamed')

  layOut()
  editor.undo()
  for (const { id } of document.windows) editor.updateWindow(id, (window) => ({ ...window, x: window.x + 10 }))
  expect(isSmartLayoutPending(editor.get())).toBe(false)
})

test('the whole canvas is shown after its layout, and a discarded one leads back to where the user was', () => {
  const editor = createTestEditor(createSampleProduction(20))
  const viewport = { x: -4000, y: -300, zoom: 0.8 }
  const navigateViewport = vi.fn()
  editor.canvasNavigationRef.current = { getViewport: () => viewport, navigateViewport } as Partial<CanvasNavigation> as CanvasNavigation
  const fit = vi.spyOn(editor, 'fitCanvasToContent')
  editor.requestSmartLayout('canvas')
  editor.confirmSmartLayout()
  expect(fit).toHaveBeenCalledOnce()
  editor.discardSmartLayout()
  expect(navigateViewport).toHaveBeenCalledWith(viewport)
})
