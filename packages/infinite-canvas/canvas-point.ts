/** In world units, or in pixels where it says so. */
export interface CanvasPoint {
  x: number
  y: number
}
