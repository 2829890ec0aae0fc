import { useEffect, useState } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import type { ImageSize } from '#schema/generation/image-edit-layout'
import { fetchImage, sizeOf, withBitmap } from '../results/drawing'

export interface LoadedImageSource {
  blob: Blob
  size: ImageSize
  previewUrl: string
}

export interface EditSource {
  source?: LoadedImageSource
  failed?: boolean
}

/** The picture of a dialog, which begins anew for another picture. */
export function useEditSource(blobHash: string): EditSource {
  const [state, setState] = useState<EditSource>({})
  useEffect(() => {
    const loading = new AbortController()
    const { signal } = loading
    async function load() {
      const blob = await fetchImage(createTovanAssetUrl(blobHash), 'Image source', signal)
      const size = await withBitmap(blob, sizeOf)
      if (signal.aborted) return
      const previewUrl = URL.createObjectURL(blob)
      signal.addEventListener('abort', () => URL.revokeObjectURL(previewUrl))
      setState({ source: { blob, size, previewUrl } })
    }
    load().catch((error) => {
      if (signal.aborted) return
      console.error('[TovanStudio][canvas] image editor source failed to load', error)
      setState({ failed: true })
    })
    return () => loading.abort()
  }, [blobHash])
  return state
}
