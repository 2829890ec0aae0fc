import type { CanvasEditor } from '../editor/canvas-editor'
import { createNodeActivation, type NodeActivation } from './node-activation'
import { createNodeCreation, type NodeCreation } from './node-creation'
import { createNodeUpdates, type NodeUpdates } from './node-updates'
import { createStoryScriptActions, type StoryScriptActions } from './story-script-actions'
import { createWorldAssetNodes, type WorldAssetNodes } from './world-asset-nodes'

/** How nodes are made, and how what they hold is changed. Ids are answered only for nodes that are on the canvas now. */
export interface CanvasModuleActions extends NodeCreation, NodeActivation, StoryScriptActions, WorldAssetNodes, NodeUpdates {}

export function createCanvasModuleActions(editor: CanvasEditor): CanvasModuleActions {
  return {
    ...createNodeCreation(editor),
    ...createNodeActivation(editor),
    ...createStoryScriptActions(editor),
    ...createWorldAssetNodes(editor),
    ...createNodeUpdates(editor),
  }
}
