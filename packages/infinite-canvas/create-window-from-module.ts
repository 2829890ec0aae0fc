import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { createId } from '#schema/canvas/create-id'
import type { CanvasPoint } from './canvas-point'

/** What the surface has to know of a node type to make a node of it. */
export interface WindowModule {
  type: string
  title: string
  defaultSize: CanvasSize
  createInitialData(): CanvasWindow['data']
}

export function createWindowFromModule(definition: WindowModule, { x, y }: CanvasPoint, zIndex: number): CanvasWindow {
  return {
    id: createId('window'),
    type: definition.type,
    title: definition.title,
    x,
    y,
    width: definition.defaultSize.width,
    height: definition.defaultSize.height,
    zIndex,
    data: definition.createInitialData(),
    updatedAt: new Date().toISOString(),
  }
}
