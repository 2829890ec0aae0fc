import { type ComponentProps, type DragEvent, useCallback, useState } from 'react'
import type { ShotOperations } from './use-shot-operations'

/** A whole unit, or one of its segments. */
export interface DraggedShot {
  shotId: string
  segmentIndex?: number | undefined
}

type DropPosition = 'before' | 'after'

/** A unit dropped on another asks to merge with it; a segment moves before the row that it is dropped on. */
export function useShotDragging(operations: ShotOperations) {
  const [dragged, setDragged] = useState<DraggedShot>()
  const [dropTarget, setDropTarget] = useState<{ shotId: string; position: DropPosition }>()
  const drag = useCallback((next: DraggedShot | undefined) => {
    setDragged(next)
    setDropTarget(undefined)
  }, [])

  function acceptDrops(shotId: string): ComponentProps<'tbody'> {
    if (!dragged) return {}
    const { shotId: sourceId, segmentIndex } = dragged
    const mergesHere = segmentIndex === undefined && sourceId !== shotId
    return {
      onDragOver(event) {
        const row = readRow(event)
        if (row) event.preventDefault()
        const target = row && mergesHere ? { shotId, position: row.position } : undefined
        if (target?.shotId !== dropTarget?.shotId || target?.position !== dropTarget?.position) setDropTarget(target)
      },
      onDrop(event) {
        event.preventDefault()
        const row = readRow(event)
        drag(undefined)
        if (!row) return
        if (mergesHere) operations.requestMerge({ targetId: shotId, sourceId, position: row.position })
        else if (segmentIndex !== undefined)
          operations.moveSegment({ shotId: sourceId, segmentIndex }, { shotId, segmentIndex: row.segmentIndex })
      },
    }
  }
  return { dragged, dropTarget, drag, acceptDrops }
}

function readRow({ target, clientY }: DragEvent): { segmentIndex: number; position: DropPosition } | undefined {
  const row = target instanceof Element ? target.closest<HTMLElement>('[data-segment]') : null
  if (!row) return undefined
  const { top, height } = row.getBoundingClientRect()
  return { segmentIndex: Number(row.dataset.segment), position: clientY < top + height / 2 ? 'before' : 'after' }
}
