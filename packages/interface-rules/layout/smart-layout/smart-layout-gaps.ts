// World units.

/** Between units in a column, a lane, a stack or a pile. Titles stand above nodes. */
export const ITEM_GAP = 64

/** Between the columns of a production, with room for the curves of its connections. */
export const STAGE_GAP = 160

/** Between productions that share references and stand below each other. */
export const ALIGNED_WORKFLOW_GAP = 160

/** Between everything else. */
export const COMPONENT_GAP = 240
