import { maxCanvasZoom, minCanvasZoom } from '#interface-rules/canvas/canvas-viewport'
import { clamp } from '#schema/record-reading'

export const canvasZoomSliderMax = 100

/** Every step of the slider zooms by the same factor. */
const RANGE = Math.log(maxCanvasZoom / minCanvasZoom)

export function canvasZoomToSliderValue(zoom: number): number {
  return Math.round((Math.log(clamp(zoom, minCanvasZoom, maxCanvasZoom) / minCanvasZoom) / RANGE) * canvasZoomSliderMax)
}

/** The step next to 100 % is 100 %. */
export function canvasSliderValueToZoom(value: number): number {
  if (value === canvasZoomToSliderValue(1)) return 1
  return minCanvasZoom * Math.exp((RANGE * clamp(value, 0, canvasZoomSliderMax)) / canvasZoomSliderMax)
}
