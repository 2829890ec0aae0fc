import { type ReactNode, useState } from 'react'
import { WHEEL_SURFACE } from '#canvas/wheel-routing'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import { ExpandableBottomPanel } from '../../foundation/overlays/expandable-bottom-panel'
import { useI18n } from '../../foundation/texts/i18n'
import { useDoubleClickShield } from '../../workbench/chrome/use-double-click-shield'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { usePanelPlace } from './use-panel-place'
import './panel.css'

interface PanelFrameProps {
  node: CanvasBox
  busy: boolean
  /** The node plays its result. */
  playable?: boolean
  expandable?: boolean
  firstRow: ReactNode
  children?: ReactNode
  /** The two ends of the last row. */
  settings?: ReactNode
  actions?: ReactNode
}

/** Floats over the canvas, and stands in the inspector of the folder view. */
export function PanelFrame({ node, busy, playable = false, expandable = true, firstRow, children, settings, actions }: PanelFrameProps) {
  const { t } = useI18n()
  const { nodeBottomPanelRef } = useCanvasEditor()
  const isInline = useEditorState((state) => state.projectView === 'folder')
  const wheelSurfaceId = useEditorState((state) => `canvas-workbench:${state.project.id}`)
  const [expanded, setExpanded] = useState(false)
  const [wasBusy, setWasBusy] = useState(busy)
  if (busy !== wasBusy) {
    setWasBusy(busy)
    // The node shows how its run goes, and what comes of it.
    if (busy) setExpanded(false)
  }
  const place = usePanelPlace(nodeBottomPanelRef, node, busy || playable)
  useDoubleClickShield(nodeBottomPanelRef)

  return (
    <ExpandableBottomPanel
      ref={nodeBottomPanelRef}
      aria-label={t('canvas.prompt.panel.label')}
      aria-busy={busy}
      data-canvas-node-panel="bottom"
      data-inline={isInline && !expanded}
      {...{ [WHEEL_SURFACE]: wheelSurfaceId }}
      className="node-panel"
      style={isInline || expanded ? undefined : { translate: place.translate }}
      collapsedLeft={place.left}
      collapsedTop={place.top}
      collapsedWidth={place.width}
      collapsedMaxHeight={place.maxHeight}
      expanded={expanded}
      onExpandedChange={setExpanded}
      expandLabel={t('canvas.prompt.panel.maximize')}
      collapseLabel={t('canvas.prompt.panel.minimize')}
      showExpandControl={expandable}
      firstRow={firstRow}
    >
      {children && <div className="node-panel-body">{children}</div>}
      {actions && (
        <div className="node-panel-controls">
          <div className="node-panel-settings">{settings}</div>
          <div className="ml-auto flex flex-none items-center gap-2">{actions}</div>
        </div>
      )}
    </ExpandableBottomPanel>
  )
}
