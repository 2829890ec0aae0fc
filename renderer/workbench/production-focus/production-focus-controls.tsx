import { Focus, X } from 'lucide-react'
import { getLegibleScale } from '#canvas/viewport-layers'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { CanvasChromeBar } from '../chrome/canvas-chrome-bar'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { areNodePanelsHidden } from '../editor/editor-selectors'
import { productionFocus, productionFocusActions } from './production-focus'

const TOOLBAR_HEIGHT = 42
const GAP = 8
/** In world units. A title grows while the canvas is seen from far away. */
const TITLE_HEIGHT = 24
const TITLE_GAP = 4

/** The way into a production that the pointer rests on, and the way out of it. */
export function ProductionFocusControls() {
  const focus = productionFocus.useValue()
  if (focus?.heldBy === 'immersion') return <ImmersionBar windowId={focus.windowId} />
  return focus?.heldBy === 'hover' && <HoverPanel windowId={focus.windowId} />
}

function HoverPanel({ windowId }: { windowId: string }) {
  const { t } = useI18n()
  const actions = productionFocusActions(useCanvasEditor())
  const { node, viewport, isHidden } = useEditorState((state) => ({
    node: state.document.windows.find(({ id }) => id === windowId),
    viewport: state.document.viewport,
    // A selected node has its own bar in this place.
    isHidden: areNodePanelsHidden(state) || state.selectedWindowId === windowId,
  }))
  if (!node || isHidden) return null
  const { x, y, zoom } = viewport
  const height = TOOLBAR_HEIGHT + GAP + (TITLE_GAP + TITLE_HEIGHT * getLegibleScale(zoom)) * zoom
  return (
    <div
      className="pointer-events-none absolute z-(--z-canvas-chrome) flex items-start justify-center"
      style={{ left: x + node.x * zoom, top: y + node.y * zoom - height, width: node.width * zoom, height }}
    >
      <div
        className="pointer-events-auto flex-none"
        style={{ paddingBottom: GAP }}
        onPointerEnter={() => actions.holdProductionHover(windowId)}
        onPointerLeave={() => actions.handleProductionHoverChange(windowId, false)}
      >
        <CanvasChromeBar>
          <Button type="button" variant="ghost" iconLeft={<Focus size={16} />} onClick={() => actions.enterProductionImmersion(windowId)}>
            {t('canvas.productionFocus.enter')}
          </Button>
        </CanvasChromeBar>
      </div>
    </div>
  )
}

function ImmersionBar({ windowId }: { windowId: string }) {
  const { t } = useI18n()
  const actions = productionFocusActions(useCanvasEditor())
  const title = useEditorState(({ document }) => document.windows.find(({ id }) => id === windowId)?.title)
  return (
    <CanvasChromeBar className="absolute top-(--workbench-header-inset) left-1/2 z-(--z-canvas-chrome) -translate-x-1/2">
      <span className="max-w-64 truncate px-2.5 font-medium">{title}</span>
      <Button type="button" variant="ghost" iconLeft={<X size={16} />} onClick={actions.exitProductionImmersion}>
        {t('canvas.productionFocus.exit')}
      </Button>
    </CanvasChromeBar>
  )
}
