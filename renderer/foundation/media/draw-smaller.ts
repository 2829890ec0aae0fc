interface Size {
  width: number
  height: number
}

/** The size that keeps the shape and has no side above the limit. */
export function fitWithin({ width, height }: Size, maxDimension: number): Size {
  const scale = Math.min(1, maxDimension / Math.max(width, height))
  const fit = (side: number) => Math.max(1, Math.round(side * scale))
  return { width: fit(width), height: fit(height) }
}

/** A WebP picture with no side above the limit. Null when the browser has no memory left for it. */
export async function drawSmaller(source: CanvasImageSource, size: Size, maxDimension: number, quality: number): Promise<Blob | null> {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, fitWithin(size, maxDimension))
  const context = canvas.getContext('2d')
  if (!context) return null
  context.imageSmoothingQuality = 'high'
  context.drawImage(source, 0, 0, canvas.width, canvas.height)
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/webp', quality))
  // Frees its memory now and not with the next garbage collection.
  canvas.width = canvas.height = 0
  return picture
}
