/*
 * Requests a poster in an effect and reads it from the shared cache, giving undefined until it is
 * there. The cleanup releases the request when the source or frame changes.
 */
import { useEffect } from 'react'
import type { PosterFrame } from './capture-poster'
import { useAbsence } from './absent-media'
import { isLocalAssetUrl } from './local-asset-url'
import { posterKey, sessionPosters } from './session-posters'
import { useCachedPicture } from './use-cached-picture'

/** Where to show a still picture of a stored video from, once there is one. */
export function useSessionVideoPoster(source: string | null | undefined, frame: PosterFrame = 'poster'): string | undefined {
  const absence = useAbsence(source)
  const stored = source && !absence && isLocalAssetUrl(source) ? source : undefined
  useEffect(() => (stored === undefined ? undefined : sessionPosters.want(stored, frame)), [stored, frame])
  // The key has to match the one that want stores under.
  return useCachedPicture(sessionPosters.cache, stored && posterKey(stored, frame), (key) => sessionPosters.cache.find(key))
}
