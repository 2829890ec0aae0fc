import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { FloatingNodePanel } from './node-bottom-panel'

export const generationPanelFeature: CanvasFeature = { CanvasLayer: FloatingNodePanel }
