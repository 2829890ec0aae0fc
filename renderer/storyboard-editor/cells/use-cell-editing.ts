import { useLayoutEffect, useRef, useState } from 'react'

/** Whether a cell shows its editor. Leaving the editor ends the edit, so no two cells edit at once. */
export function useCellEditing(disabled: boolean, wasLeftOpen?: () => boolean) {
  const [isEditing, setEditing] = useState(wasLeftOpen ?? false)
  if (isEditing && disabled) setEditing(false)
  const viewRef = useRef<HTMLButtonElement>(null)
  const ending = useRef<'key' | 'blur'>(undefined)

  useLayoutEffect(() => {
    if (!isEditing && ending.current === 'key') viewRef.current?.focus({ preventScroll: true })
  }, [isEditing])

  return {
    isEditing,
    viewRef,
    start(this: void) {
      ending.current = undefined
      setEditing(true)
    },
    /** Acts once for each edit: the focus loss that follows Enter or Escape does nothing. */
    end(this: void, by: 'key' | 'blur', commit?: () => void) {
      if (ending.current) return
      ending.current = by
      setEditing(false)
      commit?.()
    },
  }
}
