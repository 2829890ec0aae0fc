import { useEffect, useState } from 'react'

const HOVER_MS = 320
const RELEASE_MS = 1400

/** Says why a node refuses a connection: after a moment over it, and at once when the connection is released there. */
export function useConnectionHint({
  isConnecting,
  isTarget,
  refusal,
}: {
  isConnecting: boolean
  isTarget: boolean
  refusal: string | undefined
}) {
  const [hint, setHint] = useState<{ text: string; isReleased: boolean }>()

  useEffect(() => {
    if (!isTarget || !refusal) return
    const timer = setTimeout(() => setHint({ text: refusal, isReleased: false }), HOVER_MS)
    return () => clearTimeout(timer)
  }, [isTarget, refusal])

  useEffect(() => {
    if (!hint?.isReleased) return
    const timer = setTimeout(() => setHint(undefined), RELEASE_MS)
    return () => clearTimeout(timer)
  }, [hint])

  // Only the one shown on release outlasts its gesture.
  if (hint && !isTarget && (isConnecting || !hint.isReleased)) setHint(undefined)
  return { hint: hint?.text, showRefusal: () => refusal && setHint({ text: refusal, isReleased: true }) }
}
