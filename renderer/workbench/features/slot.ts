import type { CanvasEditor } from '../editor/canvas-editor'
import { perEditor } from './per-editor'

/** What a lower floor needs of a higher one: actions, or a component. The caller declares it, and a feature fills it. */
export interface Slot<Value> {
  /** The project page fills every slot. Undefined only in the editor of a test, which has just the features that it names. */
  of: (editor: CanvasEditor) => Value | undefined
  fill: (create: (editor: CanvasEditor) => Value) => SlotFill
}

export type SlotFill = (editor: CanvasEditor) => void

export function createSlot<Value>(): Slot<Value> {
  const placeOf = perEditor((): { read?: (editor: CanvasEditor) => Value } => ({}))
  return {
    of: (editor) => placeOf(editor).read?.(editor),
    fill(create) {
      const read = perEditor(create)
      return (editor) => {
        placeOf(editor).read = read
      }
    },
  }
}
