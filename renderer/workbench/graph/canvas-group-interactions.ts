import type { PointerEvent } from 'react'
import type { CanvasGroupColor } from '#schema/canvas/canvas-document'
import type { ArrangementMode } from '#schema/canvas/layout/arrange-boxes'

/** Makes, changes and moves groups and loose selections. */
export interface CanvasGroupInteractions {
  selectGroup: (groupId: string) => void
  createGroupFromSelection: () => void
  ungroupSelectedGroup: () => void
  updateSelectedGroupBackgroundColor: (color: CanvasGroupColor) => void
  /** The selected group, or else the loose selection. */
  arrangeActiveGroup: (mode: ArrangementMode) => void
  /** Answers the new composition, which follows the group's videos. */
  createCompositionFromGroup: (groupId: string) => string | undefined
  startGroupDrag: (groupId: string, event: PointerEvent) => void
  startLooseSelectionDrag: (event: PointerEvent) => void
}
