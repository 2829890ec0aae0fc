import { useSyncExternalStore } from 'react'
import { type ImageSize, scaleImageSize } from '#schema/generation/image-edit-layout'

/** The least room in pixels, the share of the window beyond that, and the size while there is no picture. */
interface PreviewBounds {
  least: [number, number]
  share: [number, number]
  empty: [number, number]
  maxScale?: number
}

const BOUNDS = {
  whole: { least: [320, 240], share: [0.72, 0.62], empty: [640, 360] },
  mask: { least: [360, 260], share: [0.7, 0.45], empty: [720, 400], maxScale: 1 },
  upscale: { least: [320, 240], share: [0.72, 0.54], empty: [640, 360] },
  outpaint: { least: [360, 240], share: [0.7, 0.42], empty: [720, 360] },
  removeBackground: { least: [320, 240], share: [0.72, 0.58], empty: [640, 360] },
} satisfies Record<string, PreviewBounds>

export function usePreviewSize(kind: keyof typeof BOUNDS, picture: ImageSize | undefined): ImageSize {
  const { least, share, empty, maxScale = Infinity }: PreviewBounds = BOUNDS[kind]
  const width = Math.max(least[0], share[0] * useSyncExternalStore(followResize, () => innerWidth))
  const height = Math.max(least[1], share[1] * useSyncExternalStore(followResize, () => innerHeight))
  if (!picture) return { width: Math.min(empty[0], width), height: Math.min(empty[1], height) }
  return scaleImageSize(picture, Math.min(width / picture.width, height / picture.height, maxScale))
}

function followResize(listener: () => void) {
  addEventListener('resize', listener)
  return () => removeEventListener('resize', listener)
}
