import type { ResizeConstraint } from '#canvas/index'

const FREE: ResizeConstraint = { mode: 'free' }
const NONE: ResizeConstraint = { mode: 'none' }

/**
 * Whether the user may change the size of a node. The others are as large as their media or their card asks for: opening the
 * canvas again would take back what the user had chosen.
 */
export function getNodeResizeConstraint(type: string): ResizeConstraint {
  return type === 'text-editor' || type === 'composition' ? FREE : NONE
}
