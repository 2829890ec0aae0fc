import { clamp } from '../../record-reading'
import type { ComposeVideoClip } from './composition-clip'
import type { OutputSize } from './export-presets'

/** In pixels of the film. */
export interface OverlayPlace extends OutputSize {
  left: number
  top: number
  /** Of the room that is left beside or above the picture, the share that lies before it. */
  alignX: number
  alignY: number
}

/**
 * The part of the film that an overlay may take. Its picture is as large there as its own proportions allow. Where the part lies at an
 * edge of the film, the picture does, too, so that a wide one can stand at the bottom of an upright film.
 */
export function placeOverlay({ x = 0, y = 0, scale = 1 }: ComposeVideoClip, film: OutputSize): OverlayPlace {
  const align = (place: number) => (scale < 1 ? clamp(place / (1 - scale), 0, 1) : 0.5)
  const [left, top, width, height] = [film.width * x, film.height * y, film.width * scale, film.height * scale].map(Math.round) as [
    number,
    number,
    number,
    number,
  ]
  return { left, top, width, height, alignX: align(x), alignY: align(y) }
}
