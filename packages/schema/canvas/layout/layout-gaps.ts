import { groupFramePadding } from '../canvas-group-rules'

// World units. A node's title stands in the 28 units above it, so no gap between rows may be smaller.

/** Between the nodes of a group that is arranged, and of a script's assets. */
export const DEFAULT_GROUP_LAYOUT_GAP = 64

/** Between a node and what is made from it beside it. */
export const derivedModuleGap = 96

/** Between the shot videos of a script. */
export const columnGap = 96
export { rowGap } from '../free-position'

/** Between the frames of automatic groups that stand below each other, and below the script node. */
export const scriptBatchGroupEdgeGap = 48

/** What a dragged node keeps from its group's frame: as much as the frame has when it fits its members. */
export const groupInnerPadding = groupFramePadding
