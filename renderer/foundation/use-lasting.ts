import { useRef, useState } from 'react'
import { shallow } from 'zustand/shallow'
import { isEqual } from '#schema/is-equal'

/** The same object or list until something in it changes, for those who would do much work over for each other one. */
export function useLasting<Value>(latest: Value): Value {
  const [lasting, setLasting] = useState(latest)
  if (isEqual(lasting, latest)) return lasting
  setLasting(latest)
  return latest
}

/** For a store's selector: the same object or list until another thing is in it, so that nothing is drawn anew for the others. */
export function useLastingSelection<State, Value>(select: (state: State) => Value): (state: State) => Value {
  const lasting = useRef<Value>(undefined)
  return (state) => {
    const [known, latest] = [lasting.current, select(state)]
    if (known !== undefined && holdsSame(known, latest)) return known
    lasting.current = latest
    return latest
  }
}

/** The store's own comparison copies both into maps, which takes long for the thousands of nodes of a canvas. */
function holdsSame(known: unknown, latest: unknown): boolean {
  if (!Array.isArray(known) || !Array.isArray(latest)) return shallow(known, latest)
  return known.length === latest.length && known.every((item, place) => Object.is(item, latest[place]))
}
