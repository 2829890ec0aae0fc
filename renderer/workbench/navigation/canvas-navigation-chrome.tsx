/*
 * Shows the minimap, the snap button, the button that hides the map, and the zoom slider, all in
 * one corner. Map and slider share a single NavigationLink, which lives as long as the component
 * and carries their input to the surface or, without one, to the owner's callbacks. Every render
 * hands the link the current callbacks and size and lets it look again for the surface. Movement
 * of the canvas reaches the slider through the link's subscription, so it needs no render here.
 */
import { Map as MapIcon } from 'lucide-react'
import { type RefObject, useEffect, useLayoutEffect, useState } from 'react'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasNavigation } from '#canvas/canvas-navigator'
import { WHEEL_SURFACE } from '#canvas/wheel-routing'
import { Button } from '../../foundation/controls'
import { CanvasChromeBar } from '../chrome/canvas-chrome-bar'
import { CanvasSnapChrome } from '../chrome/canvas-snap-chrome'
import { ToolbarTooltip } from '../chrome/toolbar-tooltip'
import { CanvasMinimap } from './canvas-minimap'
import { CanvasZoomSlider } from './canvas-zoom-slider'
import type { MinimapNode } from './minimap-projection'
import { NavigationLink, type NavigationOwner } from './navigation-link'

export interface CanvasNavigationLabels {
  minimapNavigate: string
  hideMinimap: string
  showMinimap: string
  enableSnapToGrid: string
  disableSnapToGrid: string
  zoom: string
}

export interface CanvasNavigationChromeProps extends NavigationOwner {
  /** The surface to navigate, once it is there. */
  navigationRef?: RefObject<CanvasNavigation | null> | undefined
  /**
   * An empty list hides the map and disables its button.
   */
  windows: readonly MinimapNode[]
  /** The stored one. */
  viewport: CanvasViewport
  snapToGridEnabled: boolean
  onToggleSnapToGrid: () => void
  labels: CanvasNavigationLabels
  /**
   * Undefined means that no node is faint; an empty set would make all of them faint.
   */
  productionScopeWindowIds?: ReadonlySet<string> | undefined
  onProductionHoverChange?: ((windowId: string, isHovered: boolean) => void) | undefined
}

/** The map and the zoom at the bottom left of the canvas. */
export function CanvasNavigationChrome(props: CanvasNavigationChromeProps) {
  const { navigationRef, windows, viewport, viewportSize, labels, onViewportChange, onZoomChange } = props
  // Made once by the initializer. A new link on a later render would have none of the
  // subscriptions and would forget a preview that is under way.
  const [link] = useState(() => new NavigationLink(viewport, props))
  // What the user wants, kept apart from whether there are nodes: when the last node goes the map
  // disappears, and it returns with the next one.
  const [isMinimapWanted, setMinimapWanted] = useState(true)
  const hasNodes = windows.length > 0
  const isMinimapShown = isMinimapWanted && hasNodes
  const minimapLabel = isMinimapShown ? labels.hideMinimap : labels.showMinimap

  // Has no dependencies on purpose, since a ref that gets filled causes no render of its own.
  // Layout effects of children run first, so the slider has already subscribed when follow()
  // paints.
  useLayoutEffect(() => {
    link.setOwner({ viewportSize, onViewportChange, onZoomChange })
    // Without a ref this passes undefined, and the stored viewport is painted. With an empty ref
    // it passes null, and the link keeps what it displayed last.
    link.follow(navigationRef && navigationRef.current, viewport)
  })
  // A surface further down the page is there only now.
  useEffect(() => link.follow(navigationRef && navigationRef.current, viewport))
  // Ends the subscription to the surface, which may outlive the chrome.
  useEffect(() => () => link.dispose(), [link])

  return (
    <div
      data-canvas-no-zoom=""
      {...{ [WHEEL_SURFACE]: 'canvas-minimap' }}
      className="fixed bottom-4 left-20 z-(--z-canvas-aid) grid w-[198px] grid-cols-1 gap-3"
      onPointerDown={(event) => event.stopPropagation()}
    >
      {isMinimapShown && (
        <CanvasMinimap
          link={link}
          label={labels.minimapNavigate}
          nodes={windows}
          viewportSize={viewportSize}
          scopeIds={props.productionScopeWindowIds}
          onScriptHover={props.onProductionHoverChange}
        />
      )}
      <CanvasChromeBar>
        <CanvasSnapChrome
          enabled={props.snapToGridEnabled}
          enableLabel={labels.enableSnapToGrid}
          disableLabel={labels.disableSnapToGrid}
          onToggle={props.onToggleSnapToGrid}
        />
        <ToolbarTooltip label={minimapLabel} align="start">
          <Button
            type="button"
            variant="ghostSecondary"
            size="iconSm"
            aria-label={minimapLabel}
            aria-pressed={isMinimapShown}
            disabled={!hasNodes}
            onClick={() => setMinimapWanted(!isMinimapWanted)}
          >
            <MapIcon size={16} />
          </Button>
        </ToolbarTooltip>
        <CanvasZoomSlider link={link} label={labels.zoom} />
      </CanvasChromeBar>
    </div>
  )
}
