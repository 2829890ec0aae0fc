import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { clamp } from '#schema/record-reading'

/** World units between two large dots; five small ones stand between them. */
const MAJOR_CELL = 72
const MINOR_PER_MAJOR = 5
/** How much a drawn grid may shrink or grow. Its margin in the style sheet makes up for the first. */
const LEAST_SCALE = 0.8
const MOST_SCALE = 1.5

export interface CanvasGridStyle {
  backgroundSize: string
  backgroundPosition: string
  '--canvas-grid-major-dot-size': string
  '--canvas-grid-minor-dot-size': string
  '--canvas-grid-major-opacity': string
  '--canvas-grid-minor-opacity': string
}

/** The dots grow fainter and smaller as the canvas is zoomed out, so that they never turn into a grey veil. */
export function getCanvasGridStyle({ x, y, zoom }: CanvasViewport): CanvasGridStyle {
  const major = MAJOR_CELL * zoom
  const minor = major / MINOR_PER_MAJOR
  const share = clamp((zoom - 0.05) / 0.95, 0, 1)
  const highShare = clamp((zoom - 1) / 2.5, 0, 1)
  const majorDot = clamp(1.2 * Math.sqrt(zoom), 0.7, 1.8)
  const majorOpacity = Math.min(0.5, 0.035 + 0.42 * share ** 0.92)
  const minorOpacity = Math.min(0.34, 0.42 * majorOpacity + 0.13 * highShare ** 0.76)
  return {
    backgroundSize: `${major}px ${major}px, ${minor}px ${minor}px`,
    backgroundPosition: `${remainder(x, major)}px ${remainder(y, major)}px, ${remainder(x, minor)}px ${remainder(y, minor)}px`,
    '--canvas-grid-major-dot-size': `${majorDot}px`,
    '--canvas-grid-minor-dot-size': `${Math.max(0.42, 0.52 * majorDot)}px`,
    '--canvas-grid-major-opacity': `${majorOpacity}`,
    '--canvas-grid-minor-opacity': `${minorOpacity}`,
  }
}

/** Draws the grid for the viewport. */
export function applyCanvasGridViewport(grid: HTMLElement, viewport: CanvasViewport): void {
  const { backgroundSize, backgroundPosition, ...properties } = getCanvasGridStyle(viewport)
  grid.style.transform = 'none'
  grid.style.backgroundSize = backgroundSize
  grid.style.backgroundPosition = backgroundPosition
  for (const [name, value] of Object.entries(properties)) grid.style.setProperty(name, value)
}

/**
 * Moves the grid as it was drawn for one viewport to where it stands in another, which takes next to no time. False when it
 * would no longer cover the surface, or look too coarse.
 */
export function carryCanvasGrid(grid: HTMLElement, drawn: CanvasViewport, shown: CanvasViewport): boolean {
  const scale = shown.zoom / drawn.zoom
  if (scale < LEAST_SCALE || scale > MOST_SCALE) return false
  const cell = MAJOR_CELL * shown.zoom
  // All cells are alike, so none has to move further than half a cell.
  const [x, y] = [shown.x - drawn.x * scale, shown.y - drawn.y * scale].map((offset) => offset - Math.round(offset / cell) * cell)
  grid.style.transform = `translate(${x}px, ${y}px) scale(${scale})`
  return true
}

const remainder = (value: number, size: number) => ((value % size) + size) % size
