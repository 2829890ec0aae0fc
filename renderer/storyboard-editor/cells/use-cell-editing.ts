import { useLayoutEffect, useRef, useState } from 'react'

/** By what an edit ends. Tab goes on to the next cell, and with Shift to the one before. */
export type CellExit = 'key' | 'blur' | 'next' | 'previous'

export function readTabKey({ key, shiftKey }: { key: string; shiftKey: boolean }): CellExit | undefined {
  return key !== 'Tab' ? undefined : shiftKey ? 'previous' : 'next'
}

/** Whether a cell shows its editor. Leaving the editor ends the edit, so no two cells edit at once. */
export function useCellEditing(disabled: boolean, wasLeftOpen?: () => boolean) {
  const [isEditing, setEditing] = useState(wasLeftOpen ?? false)
  if (isEditing && disabled) setEditing(false)
  const viewRef = useRef<HTMLButtonElement>(null)
  const ending = useRef<CellExit>(undefined)

  useLayoutEffect(() => {
    const view = viewRef.current
    if (isEditing || !view || !ending.current || ending.current === 'blur') return
    view.focus({ preventScroll: true })
    if (ending.current !== 'key') openNeighbour(view, ending.current === 'next' ? 1 : -1)
  }, [isEditing])

  return {
    isEditing,
    viewRef,
    start(this: void) {
      ending.current = undefined
      setEditing(true)
    },
    /** Acts once for each edit: the focus loss that follows a key does nothing. */
    end(this: void, by: CellExit, commit?: () => void) {
      if (ending.current) return
      ending.current = by
      setEditing(false)
      commit?.()
    },
  }
}

/** In the order of the table. A cell that opens a list or a window of its own only gets the focus. */
function openNeighbour(cell: HTMLElement, step: 1 | -1): void {
  const cells = [...(cell.closest('table')?.querySelectorAll<HTMLElement>('.shot-cell:enabled') ?? [])]
  const neighbour = cells[cells.indexOf(cell) + step]
  neighbour?.focus()
  if (neighbour && !neighbour.matches('[role=combobox], [aria-haspopup]')) neighbour.click()
}
