/*
 * Gives the size that a node's data states, or else loads the media in a detached element and
 * measures it. The measured size is kept in state with its address, and the effect's cleanup ends
 * a measurement that is no longer wanted.
 */
import { useEffect, useState } from 'react'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { assetBytesUrl } from '../../foundation/asset-bytes'
import { getNodeMedia } from './node-media'

/** How many pixels a node's media has. What the node doesn't know is read from the file, as long as it is enabled. */
export function useNodeMediaResolution(node: Pick<CanvasWindow, 'type' | 'data'>, enabled: boolean): CanvasSize | undefined {
  const { kind, sourceUrl, resolution } = getNodeMedia(node)
  // Undefined when the size is known or the hook is disabled, so nothing is loaded then.
  const wanted = enabled && !resolution ? sourceUrl : undefined
  const [measured, setMeasured] = useState<{ url: string; size: CanvasSize }>()
  useEffect(() => {
    if (!wanted || !kind) return
    const measure = kind === 'image' ? measureImage : measureVideo
    return measure(wanted, (width, height) => {
      if (width > 0 && height > 0) setMeasured({ url: wanted, size: { width, height } })
    })
  }, [kind, wanted])
  if (!enabled) return undefined
  // After a change of source the state still holds the old file's size, and comparing addresses
  // keeps it from being shown for the new one.
  return resolution ?? (measured && measured.url === wanted ? measured.size : undefined)
}

type Report = (width: number, height: number) => void

/** Answers how to give up. */
function measureImage(url: string, report: Report): () => void {
  const image = new Image()
  image.onload = () => report(image.naturalWidth, image.naturalHeight)
  image.src = url
  return () => {
    // Cleared first, so that a load finishing late reports nothing.
    image.onload = null
    image.src = ''
  }
}

function measureVideo(url: string, report: Report): () => void {
  const video = document.createElement('video')
  // The dimensions come with the metadata, so the browser is asked not to fetch the whole film.
  video.preload = 'metadata'
  video.onloadedmetadata = () => report(video.videoWidth, video.videoHeight)
  video.src = assetBytesUrl(url)
  return () => {
    video.onloadedmetadata = null
    video.removeAttribute('src')
    // Otherwise it goes on fetching.
    video.load()
  }
}
