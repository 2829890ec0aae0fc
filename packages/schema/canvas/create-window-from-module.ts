import type { CanvasBox, CanvasSize } from './canvas-bounds'
import type { CanvasWindow } from './canvas-document'
import { createId } from './create-id'

/** What has to be known of a node type to make a node of it. */
export interface WindowModule {
  type: string
  title: string
  defaultSize: CanvasSize
  createInitialData(): CanvasWindow['data']
}

export function createWindowFromModule(definition: WindowModule, { x, y }: Pick<CanvasBox, 'x' | 'y'>, zIndex: number): CanvasWindow {
  const { type, title, defaultSize } = definition
  const data = definition.createInitialData()
  return {
    id: createId('window'),
    ...{ type, title, x, y, width: defaultSize.width, height: defaultSize.height, zIndex, data },
    updatedAt: new Date().toISOString(),
  }
}
