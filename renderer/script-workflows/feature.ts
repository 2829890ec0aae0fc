import type { CanvasFeature } from '../workbench/features/canvas-feature'

/** From a story or a spreadsheet to a storyboard. */
export const scriptFeature: CanvasFeature = {}
