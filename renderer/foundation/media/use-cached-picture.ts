import { useCallback, useLayoutEffect, useSyncExternalStore } from 'react'
import type { CachedPicture, PictureCache } from './picture-cache'

/** The object URL of what `find` gives now, which stays valid while it is shown. Without a topic there is none. */
export function useCachedPicture(
  cache: PictureCache,
  topic: string | undefined,
  find: (topic: string) => CachedPicture | undefined,
): string | undefined {
  const subscribe = useCallback(
    (listener: () => void) => (topic === undefined ? () => {} : cache.subscribe(topic, listener)),
    [cache, topic],
  )
  const shown = useSyncExternalStore(subscribe, () => (topic === undefined ? undefined : find(topic)))
  useLayoutEffect(() => shown && cache.use(shown), [cache, shown])
  return shown?.picture?.objectUrl
}
