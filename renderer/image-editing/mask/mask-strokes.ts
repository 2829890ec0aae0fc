import type { ImagePoint, ImageRect, ImageSize } from '#schema/generation/image-edit-layout'
import { clamp } from '#schema/record-reading'
import { createDrawing, type Drawing, encodePng } from '../results/drawing'

/** In pixels of the image, so that the mask doesn't depend on how large that is shown. */
export interface MaskStroke {
  points: ImagePoint[]
  width: number
}

type Surface = CanvasRenderingContext2D | Drawing

export function pointerToImagePoint({ clientX, clientY }: { clientX: number; clientY: number }, shown: ImageRect, image: ImageSize) {
  return {
    x: clamp(((clientX - shown.x) * image.width) / shown.width, 0, image.width),
    y: clamp(((clientY - shown.y) * image.height) / shown.height, 0, image.height),
  }
}

/** In black. A single point is a dot. */
function drawStroke(surface: Surface, { points, width }: MaskStroke): void {
  const [first, ...others] = points
  if (!first) return
  surface.beginPath()
  if (others.length === 0) {
    surface.arc(first.x, first.y, width / 2, 0, 2 * Math.PI)
    surface.fill()
    return
  }
  Object.assign(surface, { lineWidth: width, lineCap: 'round', lineJoin: 'round' })
  for (const { x, y } of points) surface.lineTo(x, y)
  surface.stroke()
}

/** With a light edge, which keeps paint in sight on dark pictures. It goes beneath all paint, so that strokes flow together. */
export function showStroke(surface: Surface, stroke: MaskStroke, edge: number): void {
  Object.assign(surface, { globalCompositeOperation: 'destination-over', fillStyle: 'white', strokeStyle: 'white' })
  drawStroke(surface, { ...stroke, width: stroke.width + 2 * edge })
  Object.assign(surface, { globalCompositeOperation: 'source-over', fillStyle: 'black', strokeStyle: 'black' })
  drawStroke(surface, stroke)
}

/** Shows only what is new: redrawing all strokes would slow down with each of them. */
export function extendStroke(surface: Surface, stroke: MaskStroke, edge: number, point: ImagePoint): void {
  const last = stroke.points.at(-1)
  if (last && Math.hypot(point.x - last.x, point.y - last.y) < 1) return
  stroke.points.push(point)
  showStroke(surface, { ...stroke, points: stroke.points.slice(-2) }, edge)
}

/** Black is to change, and white to be kept. */
export function exportMask(strokes: readonly MaskStroke[], size: ImageSize): Promise<Blob> {
  const drawing = createDrawing(size)
  drawing.fillStyle = 'white'
  drawing.fillRect(0, 0, size.width, size.height)
  drawing.fillStyle = 'black'
  for (const stroke of strokes) drawStroke(drawing, stroke)
  return encodePng(drawing)
}
