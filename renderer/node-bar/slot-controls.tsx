import { type ComponentType, createElement } from 'react'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import type { Slot } from '../workbench/features/slot'

/** What a feature of a higher floor has put into the bar. */
export function SlotControls({ slot, windowId }: { slot: Slot<ComponentType<{ windowId: string }>>; windowId: string }) {
  const controls = slot.of(useCanvasEditor())
  return controls && createElement(controls, { windowId })
}
