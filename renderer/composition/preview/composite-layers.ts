import { type CompositionClip, isMainTrackClip } from '#schema/canvas/composition/composition-clip'
import { drawCovering } from '#timeline/capture-clip-media'
import { getTransitionOpacity } from './clip-timing'

export interface Layer {
  clip: CompositionClip
  source: CanvasImageSource
  width: number
  height: number
}

/** One whole frame, by the rules of the export. The layers are in drawing order. */
export function compositeLayersOntoCanvas(context: CanvasRenderingContext2D, layers: readonly Layer[], time: number): void {
  const { width, height } = context.canvas
  context.globalAlpha = 1
  context.fillStyle = 'black'
  context.fillRect(0, 0, width, height)
  for (const { clip, source, ...size } of layers) {
    const { x = 0, y = 0, scale = 1 } = clip
    context.globalAlpha = getTransitionOpacity(clip, time)
    if (isMainTrackClip(clip)) drawCovering(context, source, size, context.canvas)
    else context.drawImage(source, x * width, y * height, scale * width, scale * height)
  }
}
