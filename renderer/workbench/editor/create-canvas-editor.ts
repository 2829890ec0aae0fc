/*
 * Joins the editor's core, the slots that features fill and the groups of actions into one object.
 * The core is copied first, then the two followers are attached, the features' fills run, and last
 * the action factories are called and their results merged in. All of them receive the same
 * object, so whoever keeps a reference to it later finds everything on it. A group may take core
 * members while it is created, but must reach another group's actions through the editor at call
 * time.
 */
import { createCanvasDeletionActions } from '../deletion/canvas-deletion-actions'
import { createCanvasGestureActions } from '../editing/canvas-gesture-actions'
import { createCanvasPasteActions } from '../editing/canvas-paste-actions'
import { createMediaVersionActions, followUndoneMedia } from '../editing/media-version-actions'
import { createSmartLayoutActions } from '../editing/smart-layout-actions'
import { createNodeActivation } from '../node-actions/node-activation'
import { createNodeCreation } from '../node-actions/node-creation'
import { createNodeUpdates } from '../node-actions/node-updates'
import { createStoryScriptActions } from '../node-actions/story-script-actions'
import { createWorldAssetNodes } from '../node-actions/world-asset-nodes'
import { createConnectionGestures } from '../graph/connection-gestures'
import { createConnectionSelection } from '../graph/connection-selection'
import { createNodeCopying } from '../graph/node-copying'
import { createNodeNaming } from '../graph/node-naming'
import { createCollectionDrag } from '../groups/collection-drag'
import { createGroupArrangement } from '../groups/group-arrangement'
import { createGroupComposition } from '../groups/group-composition'
import { createGroupEditing } from '../groups/group-editing'
import { createCanvasSelectionActions } from '../viewport/canvas-selection-actions'
import { createCanvasViewportInteractions } from '../viewport/canvas-viewport-interactions'
import type { CanvasEditor, EditorCore } from './canvas-editor'
import { createProjectViewActions } from './project-view-actions'
import { createWorkbenchActions } from './workbench-actions'
import type { CanvasFeature } from '../features/canvas-feature'
import { followRemovals } from './forget-missing'

/** Builds the editor from its core. Features fill its slots; see the README. */
export function createCanvasEditor(core: EditorCore, features: readonly CanvasFeature[]): CanvasEditor {
  // Groups take the editor while it is being filled, so they read what others offer only when they are called.
  const editor = { ...core } as CanvasEditor
  // Uses just `store` and `set`, which the core already supplies, so it can subscribe before any
  // action exists.
  followRemovals(editor)
  followUndoneMedia(editor)
  // Fills run in the order of the features, so a later fill that writes the same key wins. The
  // actions merged below are not on the editor yet.
  for (const { fills = [] } of features) for (const fill of fills) fill(editor)
  // All arguments are evaluated before the first one is copied, so even the last factory still
  // sees no action of the others. The target itself is returned, which keeps the references taken
  // by the factories valid.
  return Object.assign(
    editor,
    createWorkbenchActions(editor),
    createProjectViewActions(editor),
    createNodeActivation(editor),
    createNodeCreation(editor),
    createNodeUpdates(editor),
    createStoryScriptActions(editor),
    createWorldAssetNodes(editor),
    createConnectionGestures(editor),
    createConnectionSelection(editor),
    createNodeCopying(editor),
    createNodeNaming(editor),
    createCanvasDeletionActions(editor),
    createCollectionDrag(editor),
    createGroupArrangement(editor),
    createGroupComposition(editor),
    createGroupEditing(editor),
    createCanvasSelectionActions(editor),
    createCanvasViewportInteractions(editor),
    createCanvasGestureActions(editor),
    createSmartLayoutActions(editor),
    createCanvasPasteActions(editor),
    createMediaVersionActions(editor),
  )
}
