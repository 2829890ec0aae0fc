import { useMemo } from 'react'
import { canStartManualConnection } from '#schema/canvas/connection-rules'
import { useI18n } from '../foundation/texts/i18n'
import { useEditorState } from '../workbench/editor/editor-context'
import { isConnecting } from '../workbench/editor/editor-state'
import {
  type CanvasRenderPlan,
  countCanvasInputConnections,
  isCanvasConnectionInteractionEnabled,
  resolveCanvasWindowRenderDetail,
} from './canvas-render-plan'
import { WorkbenchWindowNode } from './workbench-window-node'

/** The nodes of the open canvas, each in its frame. Nodes of types that this version doesn't know aren't drawn. */
export function CanvasNodes({ plan }: { plan: CanvasRenderPlan }) {
  const { t } = useI18n()
  const frameLabels = useMemo(() => ({ connectInput: t('canvas.frame.connectInput'), connectOutput: t('canvas.frame.connectOutput') }), [t])
  const state = useEditorState((all) => ({
    moduleDefinitionMap: all.moduleDefinitionMap,
    zoom: all.document.viewport.zoom,
    connections: all.document.connections,
    selectedWindowId: all.selectedWindowId,
    editingTextWindowId: all.editingTextWindowId,
    isConnecting: isConnecting(all),
    connectingFromWindowId: all.connectingFromWindowId,
    connectingToWindowId: all.connectingToWindowId,
  }))
  const inputCounts = useMemo(() => countCanvasInputConnections(state.connections), [state.connections])
  return plan.windows.map((window) => {
    const { id, type } = window
    const definition = state.moduleDefinitionMap.get(type)
    if (!definition) return null
    const editing = id === state.editingTextWindowId
    return (
      <WorkbenchWindowNode
        key={id}
        window={window}
        definition={definition}
        frameLabels={frameLabels}
        selected={id === state.selectedWindowId}
        editing={editing}
        textEditorExpanded={false}
        inputConnectionCount={inputCounts.get(id) ?? 0}
        renderDetail={resolveCanvasWindowRenderDetail({ editing, plannedFullDetail: plan.fullDetailWindowIds.has(id) })}
        connectionInteractionsEnabled={isCanvasConnectionInteractionEnabled(state.zoom)}
        mediaActive={plan.mediaWindowIds.has(id)}
        mediaVisible={plan.visibleWindowIds.has(id)}
        groupDragging={false}
        isConnecting={state.isConnecting}
        isConnectingFrom={id === state.connectingFromWindowId}
        isConnectingTo={id === state.connectingToWindowId}
        canConnectInput={canStartManualConnection(type, 'incoming')}
        canConnectOutput={canStartManualConnection(type, 'outgoing')}
      />
    )
  })
}
