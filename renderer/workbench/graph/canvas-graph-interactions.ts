/*
 * Joins four sets of actions over one editor into a single object, so that they all work on the
 * same state and document. The sets are spread in order, so a name found in two of them would come
 * from the later one.
 */
import type { CanvasEditor } from '../editor/canvas-editor'
import { type ConnectionGestures, createConnectionGestures } from './connection-gestures'
import { type ConnectionSelection, createConnectionSelection } from './connection-selection'
import { createNodeCopying, type NodeCopying } from './node-copying'
import { createNodeNaming, type NodeNaming } from './node-naming'

/** Copies, names and connects nodes. */
export interface CanvasGraphInteractions extends NodeCopying, NodeNaming, ConnectionGestures, ConnectionSelection {}

export function createCanvasGraphInteractions(editor: CanvasEditor): CanvasGraphInteractions {
  return {
    ...createNodeCopying(editor),
    ...createNodeNaming(editor),
    ...createConnectionGestures(editor),
    ...createConnectionSelection(editor),
  }
}
