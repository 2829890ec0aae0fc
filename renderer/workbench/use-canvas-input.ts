/*
 * Ties five followers of input and selection to the editor for as long as the calling component is
 * mounted. Each effect depends on the editor alone, so a re-render with the same one restarts
 * nothing.
 */
import { useEffect } from 'react'
import type { CanvasEditor } from './editor/canvas-editor'
import { followCanvasPastes } from './editing/follow-canvas-pastes'
import { raiseSelectedGroup } from './groups/raise-selected-group'
import { followCanvasKeyboard } from './keyboard/follow-canvas-keyboard'
import { followCanvasPointer } from './viewport/follow-canvas-pointer'
import { productionFocusActions } from './production-focus/production-focus'

/** Lets the editor answer the pointer and the keyboard wherever they are. */
export function useCanvasInput(editor: CanvasEditor) {
  useEffect(() => raiseSelectedGroup(editor), [editor])
  useEffect(() => followCanvasPointer(editor), [editor])
  // The function that follow returns serves as React's cleanup and ends the store subscription,
  // both window listeners and a pending hover timer.
  useEffect(() => productionFocusActions(editor).follow(), [editor])
  useEffect(() => followCanvasKeyboard(editor), [editor])
  useEffect(() => followCanvasPastes(editor), [editor])
}
