/*
 * Paints a film frame onto a canvas: black first, then each layer over the earlier ones at its
 * fade opacity. Main track clips go to drawCovering, while overlays are fitted whole into their
 * place.
 */
import { type CompositionClip, isMainTrackClip } from '#schema/canvas/composition/composition-clip'
import { placeOverlay } from '#schema/canvas/composition/overlay-place'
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
  // The context keeps the alpha of the last layer drawn, and with it the black would let the
  // previous frame through.
  context.globalAlpha = 1
  context.fillStyle = 'black'
  context.fillRect(0, 0, width, height)
  for (const { clip, source, ...size } of layers) {
    // With a crossfade of 2 seconds, a clip is at 0.25 half a second after its start.
    context.globalAlpha = getTransitionOpacity(clip, time)
    if (isMainTrackClip(clip)) drawCovering(context, source, size, context.canvas)
    else drawOverlay(context, { clip, source, ...size })
  }
}

function drawOverlay(context: CanvasRenderingContext2D, { clip, source, ...size }: Layer): void {
  const place = placeOverlay(clip, context.canvas)
  // The smaller ratio keeps the whole picture inside its place. The alignment then shares out the
  // space left over.
  const factor = Math.min(place.width / size.width, place.height / size.height)
  const [width, height] = [size.width * factor, size.height * factor]
  context.drawImage(
    source,
    place.left + (place.width - width) * place.alignX,
    place.top + (place.height - height) * place.alignY,
    width,
    height,
  )
}
