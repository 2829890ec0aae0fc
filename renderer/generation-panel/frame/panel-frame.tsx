import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { WHEEL_SURFACE } from '#canvas/wheel-routing'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import { clamp } from '#schema/record-reading'
import { ExpandableBottomPanel } from '../../foundation/overlays/expandable-bottom-panel'
import { useI18n } from '../../foundation/texts/i18n'
import { useDoubleClickShield } from '../../workbench/chrome/use-double-click-shield'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { NODE_BOTTOM_PANEL_HEIGHT, TOOLBAR_HEIGHT } from '../../workbench/viewport/focus-viewport'
import { useDisplayedViewport } from '../../workbench/viewport/use-displayed-viewport'
import { placePanel } from './place-panel'
import { useAdaptiveNodePanelWidth, WINDOW_MARGIN } from './use-adaptive-node-panel-width'
import './panel.css'

interface PanelFrameProps {
  node: CanvasBox
  busy: boolean
  expandable?: boolean
  minWidth?: number
  firstRow: ReactNode
  children?: ReactNode
  /** The two ends of the last row. */
  settings?: ReactNode
  actions?: ReactNode
}

/** The minimap, which the panel would cover, ends before this. */
const MINIMAP_END = 288

/** Floats beside its node on the canvas, and stands in the inspector of the folder view. */
export function PanelFrame({ node, busy, expandable = true, minWidth = 0, firstRow, children, settings, actions }: PanelFrameProps) {
  const { t } = useI18n()
  const { nodeBottomPanelRef } = useCanvasEditor()
  const isInline = useEditorState((state) => state.projectView === 'folder')
  const wheelSurfaceId = useEditorState((state) => `canvas-workbench:${state.project.id}`)
  const [expanded, setExpanded] = useState(false)
  const controlsRef = useRef<HTMLDivElement>(null)
  const width = useAdaptiveNodePanelWidth(Math.max(node.width, minWidth), controlsRef)

  const height = usePanelHeight(nodeBottomPanelRef)
  useDoubleClickShield(nodeBottomPanelRef)
  const viewport = useDisplayedViewport()
  const middle = viewport.x + (node.x + node.width / 2) * viewport.zoom
  const { top, isAbove, mostLift } = placePanel(node, viewport, height, window.innerHeight)
  // It keeps inside the window for as long as it can do so without leaving its node.
  const rightmost = window.innerWidth - WINDOW_MARGIN.right - width / 2
  const inWindow = clamp(middle, Math.max(WINDOW_MARGIN.left + width / 2, Math.min(MINIMAP_END + width / 2, rightmost)), rightmost)
  const room = `100vh - ${top + TOOLBAR_HEIGHT}px`
  // A running card shows its progress and the way to stop it at its foot. Its panel gets lower instead.
  const lift = busy ? '0px' : `clamp(${-mostLift}px, ${room} - 100%, 0px)`
  const mostHeight = busy && !isAbove ? `clamp(${NODE_BOTTOM_PANEL_HEIGHT}px, ${room}, 42vh)` : '42vh'

  return (
    <ExpandableBottomPanel
      ref={nodeBottomPanelRef}
      aria-label={t('canvas.prompt.panel.label')}
      aria-busy={busy}
      data-canvas-node-panel="bottom"
      data-inline={isInline && !expanded}
      {...{ [WHEEL_SURFACE]: wheelSurfaceId }}
      className="node-panel"
      style={isInline || expanded ? undefined : { translate: `-50% ${isAbove ? '-100%' : lift}` }}
      collapsedLeft={Math.round(clamp(inWindow, middle - width / 2, middle + width / 2))}
      collapsedTop={Math.round(top)}
      collapsedWidth={width}
      collapsedMaxHeight={mostHeight}
      expanded={expanded}
      onExpandedChange={setExpanded}
      expandLabel={t('canvas.prompt.panel.maximize')}
      collapseLabel={t('canvas.prompt.panel.minimize')}
      showExpandControl={expandable}
      firstRow={firstRow}
    >
      {children}
      {actions && (
        <div ref={controlsRef} className="node-panel-controls">
          <div className="gap-1">{settings}</div>
          <div className="ml-auto gap-2">{actions}</div>
        </div>
      )}
    </ExpandableBottomPanel>
  )
}

function usePanelHeight(panelRef: RefObject<HTMLElement | null>): number {
  const [height, setHeight] = useState(NODE_BOTTOM_PANEL_HEIGHT)
  useLayoutEffect(() => {
    const panel = panelRef.current
    if (!panel) return undefined
    const observer = new ResizeObserver(() => setHeight(panel.offsetHeight))
    observer.observe(panel)
    return () => observer.disconnect()
  }, [panelRef])
  return height
}
