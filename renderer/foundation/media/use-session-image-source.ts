import { useEffect, useState } from 'react'
import { useAbsence } from './absent-media'
import { isLocalAssetUrl } from './local-asset-url'
import type { ImageDetail } from './prepare-session-image'
import { sessionImages } from './session-images'
import { useCachedPicture } from './use-cached-picture'

export interface SessionImageSource {
  /** The address to show. */
  source?: string | undefined
  loading: boolean
  failed: boolean
  /** Nothing is loaded, because the image isn't active or its file isn't here yet. */
  deferred: boolean
}

const SETTLED = { loading: false, failed: false, deferred: false }

/** Where to show an image from: a copy in memory of the size that is wanted, or a smaller one until that is ready. */
export function useSessionImageSource(
  source: string | null | undefined,
  detail: ImageDetail = 'preview',
  isWanted = true,
): SessionImageSource {
  const absence = useAbsence(source)
  const active = isWanted && !absence
  const stored = active && source && isLocalAssetUrl(source) ? source : undefined
  const copy = useCachedPicture(sessionImages.cache, stored, (source) => sessionImages.find(source, detail))
  const request = `${sessionImages.cache.generation} ${detail} ${stored}`
  /** The last request whose original is ready or whose copy has failed. */
  const [finished, setFinished] = useState('')
  useEffect(() => {
    if (stored === undefined) return
    const finish = () => setFinished(request)
    return detail === 'original' ? sessionImages.awaitOriginal(stored, finish) : sessionImages.want(stored, detail, finish)
  }, [stored, detail, request])

  if (!active) return { ...SETTLED, deferred: true }
  const isFinished = finished === request
  if (stored === undefined || (detail === 'original' && (isFinished || !copy))) return { ...SETTLED, source: source || undefined }
  if (copy) return { ...SETTLED, source: copy }
  return { ...SETTLED, loading: !isFinished, failed: isFinished }
}

/** Whether the image would show at once. */
export function hasSessionImageSource(source: string | null | undefined, detail: ImageDetail = 'thumbnail'): boolean {
  return Boolean(source && isLocalAssetUrl(source) && sessionImages.find(source, detail))
}
