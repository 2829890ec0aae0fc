import { useState } from 'react'
import { isEqual } from '#schema/is-equal'

/** The same object or list until something in it changes, for those who would do much work over for each other one. */
export function useLasting<Value>(latest: Value): Value {
  const [lasting, setLasting] = useState(latest)
  if (isEqual(lasting, latest)) return lasting
  setLasting(latest)
  return latest
}
