import { useState } from 'react'

/** What was there last, so that a dialog keeps its words while it fades out. */
export function useLastPresent<Value>(value: Value | null): Value | null {
  const [last, setLast] = useState(value)
  if (value !== null && value !== last) setLast(value)
  return value ?? last
}
