import type { Ref, RefCallback } from 'react'

/** Gives a reference its element. Answers what detaches it again. */
function assignRef<T>(ref: Ref<T> | undefined, element: T): () => void {
  if (typeof ref === 'function') {
    const detach = ref(element)
    return typeof detach === 'function' ? detach : () => void ref(null)
  }
  if (ref) ref.current = element
  return () => {
    if (ref) ref.current = null
  }
}

/** One reference for an element that several parts need to know. Keep it with `useMemo`, or it detaches on every render. */
export function mergeRefs<T>(...refs: (Ref<T> | undefined)[]): RefCallback<T> {
  return (element) => {
    if (!element) return
    const detachAll = refs.map((ref) => assignRef(ref, element))
    return () => {
      for (const detach of detachAll) detach()
    }
  }
}
