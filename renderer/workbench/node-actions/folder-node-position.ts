import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasEditor } from '../editor/canvas-editor'
import { findFolderNodePosition } from './find-folder-node-position'

/** A free place on the canvas while it isn't on the screen, with room for a node of any type. */
export function getFolderNodePosition({ get, documentRef }: CanvasEditor): CanvasPoint {
  const sizes = get().moduleDefinitions.map((definition) => definition.defaultSize)
  const defaultSize = {
    width: Math.max(480, ...sizes.map(({ width }) => width)),
    height: Math.max(360, ...sizes.map(({ height }) => height)),
  }
  return findFolderNodePosition(documentRef.current, { defaultSize }, { width: window.innerWidth, height: window.innerHeight })
}
