/*
 * Hands CanvasConnections all that it draws and reacts to. The windows and connections come from
 * the render plan, the selection and the draft from the editor's state, and the highlighted nodes
 * from litScope. Selecting and deleting go straight back to the editor, so the component keeps no
 * state of its own.
 */
import { useMemo } from 'react'
import { CanvasConnections } from '#canvas/index'
import { isCanvasConnectionDisconnectable } from '#interface-rules/canvas/connection-rules'
import { useIsWindowCovered } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import {
  type CanvasRenderPlan,
  isCanvasConnectionInteractionEnabled,
  resolveCanvasRenderPlanViewport,
} from '../viewport/canvas-render-plan'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { litScope } from '../production-focus/production-focus'

/** The connections of the open canvas, and the one that is being drawn. */
export function ConnectionLines({ plan }: { plan: CanvasRenderPlan }) {
  const editor = useCanvasEditor()
  const { t } = useI18n()
  // The zoom is turned into a yes or no inside the selector, so the zoom itself is not among the
  // selected values.
  const state = useEditorState((all) => ({
    allWindows: all.document.windows,
    isInteractive: isCanvasConnectionInteractionEnabled(
      resolveCanvasRenderPlanViewport(all.document.viewport, all.focusTransitionRenderViewport).zoom,
    ),
    selectedConnectionId: all.selectedConnectionId,
    selectedWindowId: all.selectedWindowId,
    connectingFromWindowId: all.connectingFromWindowId,
    connectingToWindowId: all.connectingToWindowId,
    draftStartPoint: all.connectionStartPoint,
    draftPoint: all.connectionDraftPoint,
  }))
  // The two values that CanvasConnections doesn't take under these names are split off, and the
  // rest is spread as props.
  const { allWindows, isInteractive, ...drawn } = state
  const scope = litScope.useValue()
  const { connections } = plan
  const deletableIds = useMemo(() => {
    // Judged by the document's windows and not the plan's, so the answer doesn't depend on which
    // windows the plan holds.
    const deletable = connections.filter((connection) => isCanvasConnectionDisconnectable({ windows: allWindows }, connection))
    return new Set(deletable.map(({ id }) => id))
  }, [allWindows, connections])
  return (
    <CanvasConnections
      {...drawn}
      windows={plan.windows}
      connections={connections}
      highlightedWindowIds={scope?.windowIds ?? null}
      isCovered={useIsWindowCovered()}
      deletableConnectionIds={deletableIds}
      edgeInteractionsEnabled={isInteractive}
      onSelectConnection={editor.selectConnection}
      onDeleteConnection={editor.deleteConnection}
      labels={{ deleteConnection: t('canvas.connections.delete') }}
    />
  )
}
