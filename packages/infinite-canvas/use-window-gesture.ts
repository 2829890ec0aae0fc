import { useEffect, useState } from 'react'
import { useLatest } from './use-latest'
import { WindowGesture, type WindowGestureKind, type WindowGestureOwner } from './window-gesture'

/** The drag or resize of one node, always with its newest callbacks. It ends when the node goes away. */
export function useWindowGesture(owner: WindowGestureOwner) {
  const latest = useLatest(owner)
  const [kind, setKind] = useState<WindowGestureKind>()
  const [gesture] = useState(() => new WindowGesture(() => latest.current, setKind))
  useEffect(() => () => gesture.end(), [gesture])
  return { gesture, kind }
}
