import type { ReactNode } from 'react'
import { ViewfinderCorners } from '../../foundation/controls'
import { WORKBENCH_NODE_DEFINITIONS, type WorkbenchNodeType } from '../../workbench/node-types/node-definitions'
import { CanvasNodeCard, CanvasNodeCenterIcon } from './canvas-node-card'

export interface NodeCardScaffoldProps {
  /** The type under which users know the node. */
  type: WorkbenchNodeType
  /** Fills the card. */
  media?: ReactNode
  emptyLabel?: string | undefined
  emptyAction?: ReactNode
  /** Lies over the media. */
  overlay?: ReactNode
}

/** The card of nodes that show media, or wait for some. */
export function NodeCardScaffold({ type, media, emptyLabel, emptyAction, overlay }: NodeCardScaffoldProps) {
  if (media) {
    return (
      <CanvasNodeCard>
        {media}
        {overlay}
      </CanvasNodeCard>
    )
  }
  return (
    <CanvasNodeCard className="node-card-empty">
      <ViewfinderCorners className="node-card-corners" />
      <CanvasNodeCenterIcon icon={WORKBENCH_NODE_DEFINITIONS[type].icon} />
      {emptyLabel && <p className="text-node-sm text-fg-muted">{emptyLabel}</p>}
      {emptyAction}
    </CanvasNodeCard>
  )
}
