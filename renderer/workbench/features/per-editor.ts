import type { CanvasEditor } from '../editor/canvas-editor'

/** A value that each open project has for itself, made when it is first asked for: mostly the actions of a feature. */
export function perEditor<Value>(create: (editor: CanvasEditor) => Value): (editor: CanvasEditor) => Value {
  const values = new WeakMap<CanvasEditor['store'], Value>()
  return (editor) => {
    if (!values.has(editor.store)) values.set(editor.store, create(editor))
    return values.get(editor.store) as Value
  }
}
