/*
 * Merges four sets of actions into one object. Each set is built over the same editor, so they all
 * work on the same state and document.
 */
import type { CanvasEditor } from '../editor/canvas-editor'
import { type CollectionDrag, createCollectionDrag } from './collection-drag'
import { createGroupArrangement, type GroupArrangement } from './group-arrangement'
import { createGroupComposition, type GroupComposition } from './group-composition'
import { createGroupEditing, type GroupEditing } from './group-editing'

/** Makes, changes and moves groups and loose selections. */
export interface CanvasGroupInteractions extends GroupEditing, GroupArrangement, GroupComposition, CollectionDrag {}

/**
 * The sets are spread one after another, so a name that two of them shared would come from the
 * later one.
 */
export function createCanvasGroupInteractions(editor: CanvasEditor): CanvasGroupInteractions {
  return {
    ...createGroupEditing(editor),
    ...createGroupArrangement(editor),
    ...createGroupComposition(editor),
    ...createCollectionDrag(editor),
  }
}
