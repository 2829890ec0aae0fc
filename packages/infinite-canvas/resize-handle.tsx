/*
 * Draws a grip for one corner and hands a mouse press on it to `onStart` together with that
 * corner; the resizing itself happens elsewhere.
 */
import type { MouseEvent } from 'react'
import type { ResizeCorner } from './resize-window'

interface ResizeHandleProps {
  corner: ResizeCorner
  onStart: (event: MouseEvent, corner: ResizeCorner) => void
}

export function ResizeHandle({ corner, onStart }: ResizeHandleProps) {
  return (
    <div className="canvas-resize-handle" data-corner={corner} onMouseDown={(event) => onStart(event, corner)}>
      <svg viewBox="0 0 28 28" aria-hidden="true">
        <path d="M19 10l-9 9M19 15.5l-3.5 3.5" />
      </svg>
    </div>
  )
}
