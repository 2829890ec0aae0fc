import type { CanvasPoint } from '#canvas/canvas-point'
import { createFeatureState } from '../features/feature-state'

/** Where the selected node's bar stands while its panel isn't beside the node: the middle of its upper edge, in the window's pixels. */
export const detachedBarPlace = createFeatureState<CanvasPoint | undefined>(undefined)
