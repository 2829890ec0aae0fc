import { useEffect, useSyncExternalStore } from 'react'

/** Each is a WebGL context, and a browser that has too many drops the oldest. */
const MAX_ACTIVE_DIRECTOR_STAGE_PREVIEWS = 4

/** The nodes that want a live preview, in the order in which they asked. The first few have one. */
let queue: readonly { nodeId: string }[] = []
const listeners = new Set<() => void>()

export function useDirectorStagePreviewSlot(nodeId: string, enabled: boolean): boolean {
  useEffect(() => {
    if (!enabled) return
    const request = { nodeId }
    setQueue([...queue, request])
    return () => setQueue(queue.filter((other) => other !== request))
  }, [nodeId, enabled])
  const holdsSlot = () => queue.slice(0, MAX_ACTIVE_DIRECTOR_STAGE_PREVIEWS).some((request) => request.nodeId === nodeId)
  return useSyncExternalStore(subscribe, holdsSlot) && enabled
}

function setQueue(next: typeof queue) {
  queue = next
  for (const listener of listeners) listener()
}

function subscribe(listener: () => void) {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
