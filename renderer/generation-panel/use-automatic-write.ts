import { useEffect, useEffectEvent } from 'react'
import { CANVAS_CORRECTION } from '#schema/canvas/canvas-history-commit'
import { isEqual } from '#schema/is-equal'
import type { JsonRecord } from '#schema/record-reading'
import { useCanvasEditor } from '../workbench/editor/editor-context'

/** Keeps fields of a node at what they must be. It is no undo step, or selecting a node would trap undo. */
export function useAutomaticWrite(node: { id: string; data: JsonRecord }, wanted: JsonRecord | undefined): void {
  const editor = useCanvasEditor()
  const changes = Object.entries(wanted ?? {}).filter(([field, value]) => !isEqual(node.data[field], value))
  const signature = JSON.stringify(changes)
  const write = useEffectEvent(() => editor.updateWindowData(node.id, Object.fromEntries(changes), CANVAS_CORRECTION))
  useEffect(() => {
    if (signature !== '[]') write()
  }, [signature])
}
