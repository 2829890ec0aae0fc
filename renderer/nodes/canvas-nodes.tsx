import { useLayoutEffect, useMemo } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { once } from '#schema/canvas/canvas-index'
import { hasAllShotVideos } from '#interface-rules/script-videos/batch-completion'
import { useI18n } from '../foundation/texts/i18n'
import { useCanvasEditor, useEditorState } from '../workbench/editor/editor-context'
import { getDraggingGroupWindowIds, selectRaisedWindowIds } from '../workbench/editor/editor-selectors'
import { type EditorState, isConnecting } from '../workbench/editor/editor-state'
import {
  type CanvasRenderPlan,
  countCanvasInputConnections,
  isCanvasConnectionInteractionEnabled,
  resolveCanvasRenderPlanViewport,
  resolveCanvasWindowRenderDetail,
} from '../workbench/viewport/canvas-render-plan'
import { resolveCanvasStacking } from '../workbench/viewport/canvas-stacking'
import { NodeContextMenu } from './frame/node-context-menu'
import { NodeTabOrder } from './frame/node-tab-order'
import { WorkbenchWindowNode } from './frame/workbench-window-node'
import { litScope } from '../workbench/production-focus/production-focus'
import { useNodeDisplay } from './frame/use-node-display'
import { nodeNotes } from './media/node-notes'
import { useStillProgressWhileDragging } from './use-still-progress-while-dragging'

/** The nodes of the open canvas, each in its frame. Nodes of types that this version doesn't know aren't drawn. */
export function CanvasNodes({ plan }: { plan: CanvasRenderPlan }) {
  const { t } = useI18n()
  const frameLabels = useMemo(() => ({ connectInput: t('canvas.frame.connectInput'), connectOutput: t('canvas.frame.connectOutput') }), [t])
  const state = useEditorState(selectFrames)
  const raisedWindowIds = useEditorState(selectRaisedWindowIds)
  const movingWindowIds = useEditorState(selectMovingWindowIds)
  useStillProgressWhileDragging()
  const editor = useCanvasEditor()
  // The document can still be changed while layout effects end.
  useLayoutEffect(() => nodeNotes(editor).write, [editor])
  const scope = litScope.useValue()
  const displayOf = useNodeDisplay()
  const { windows, connections, groups } = state
  const inputCounts = useMemo(() => countCanvasInputConnections(connections), [connections])
  const raisedZIndexes = useMemo(
    () => (raisedWindowIds.length > 0 ? resolveCanvasStacking({ windows, groups }, raisedWindowIds).raisedWindowZIndexes : undefined),
    [windows, groups, raisedWindowIds],
  )
  const moving = useMemo(() => new Set(movingWindowIds), [movingWindowIds])

  const { moduleDefinitionMap } = state
  // Given the same elements, React needn't look at thousands of nodes whenever one moves.
  const drawFarNode = useMemo(
    () =>
      once((window: CanvasWindow) => {
        const definition = moduleDefinitionMap.get(window.type)
        return definition ? <WorkbenchWindowNode key={window.id} {...{ window, definition, frameLabels }} {...FAR} /> : null
      }),
    [frameLabels, moduleDefinitionMap],
  )

  const tabStopId = state.selectedWindowId ?? (plan.windows.find(({ id }) => plan.visibleWindowIds.has(id)) ?? plan.windows[0])?.id

  return (
    <NodeContextMenu>
      <NodeTabOrder>
        {plan.windows.map((window) => {
          const { id, type } = window
          const isNear = plan.nearWindowIds.has(id)
          if (!isNear && id !== tabStopId && id !== state.connectingToWindowId) return drawFarNode(window)
          const definition = moduleDefinitionMap.get(type)
          if (!definition) return null
          const editing = id === state.editingTextWindowId
          const isVisible = plan.visibleWindowIds.has(id)
          const isFilled = plan.filledWindowIds.has(id)
          return (
            <WorkbenchWindowNode
              key={id}
              window={window}
              definition={definition}
              frameLabels={frameLabels}
              displayZIndex={raisedZIndexes?.get(id)}
              selected={id === state.selectedWindowId}
              isTabStop={id === tabStopId}
              editing={editing}
              textEditorExpanded={id === state.expandedTextWindowId}
              inputConnectionCount={inputCounts.get(id) ?? 0}
              hasAllShotVideos={isFilled && hasAllShotVideos(windows, window)}
              renderDetail={resolveCanvasWindowRenderDetail({ editing, plannedFullDetail: plan.fullDetailWindowIds.has(id) })}
              connectionInteractionsEnabled={isCanvasConnectionInteractionEnabled(state.zoom)}
              mediaActive={plan.mediaWindowIds.has(id)}
              mediaVisible={isVisible}
              filled={isFilled}
              takesTurns={plan.fillsByTurns}
              {...(isFilled && displayOf(window, plan.fullDetailWindowIds.has(id)))}
              productionScopeDimmed={isNear && scope !== undefined && !scope.windowIds.has(id)}
              groupDragging={moving.has(id)}
              // The pointer can't reach the others, and drawing a connection should not draw them all anew.
              isConnecting={state.isConnecting && isVisible}
              isConnectingFrom={id === state.connectingFromWindowId}
              isConnectingTo={id === state.connectingToWindowId}
            />
          )
        })}
      </NodeTabOrder>
    </NodeContextMenu>
  )
}

/** Far from the screen nothing differs but the node itself: the user is busy with none of these. */
const FAR = {
  ...{ filled: false, selected: false, isTabStop: false, editing: false, textEditorExpanded: false, groupDragging: false },
  ...{ inputConnectionCount: 0, connectionInteractionsEnabled: false, mediaActive: false, mediaVisible: false },
  ...{ isConnecting: false, isConnectingFrom: false, isConnectingTo: false },
  renderDetail: 'summary',
} as const

const selectFrames = (state: EditorState) => ({
  moduleDefinitionMap: state.moduleDefinitionMap,
  windows: state.document.windows,
  connections: state.document.connections,
  groups: state.document.groups,
  zoom: resolveCanvasRenderPlanViewport(state.document.viewport, state.focusTransitionRenderViewport).zoom,
  selectedWindowId: state.selectedWindowId,
  editingTextWindowId: state.editingTextWindowId,
  expandedTextWindowId: state.expandedTextWindowId,
  isConnecting: isConnecting(state),
  connectingFromWindowId: state.connectingFromWindowId,
  connectingToWindowId: state.connectingToWindowId,
})

const selectMovingWindowIds = (state: EditorState): readonly string[] =>
  state.looseSelectionDragging ? state.selectedWindowIds : getDraggingGroupWindowIds(state)
