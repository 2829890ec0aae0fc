/*
 * Adds the floating node bar to the canvas as a feature that consists of one layer.
 */
import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { FloatingNodeTopBar } from './node-top-bar'

export const nodeBarFeature: CanvasFeature = { CanvasLayer: FloatingNodeTopBar }
