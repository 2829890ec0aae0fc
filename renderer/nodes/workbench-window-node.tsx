/*
 * Draws one node: a frame from the canvas library with the component of the node's type inside.
 * What varies from node to node comes in as props, while the handlers are taken from the editor in
 * context, so the parent passes no callbacks. Moves, resizes and connections go from the frame to
 * the editor, and changes of the content go there as patches under this window's id. Two
 * predicates of the render plan decide whether the frame shows its controls and connection points.
 */
import { memo } from 'react'
import { CanvasWindowFrame, type ConnectionTargetState } from '#canvas/index'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import { type CanvasRenderDetail, shouldRenderCanvasConnectionControls, shouldRenderCanvasWindowControls } from './canvas-render-plan'
import type { ModuleDefinition } from './module-definition'

/** Only what is drawn: whatever the node does goes to the editor. */
export interface WorkbenchWindowNodeProps {
  /**
   * `memo` compares props by identity, so a changed node has to arrive as a new object. A window
   * altered in place would not by itself be drawn again.
   */
  window: CanvasWindow
  definition: ModuleDefinition
  /**
   * Share one object between renders: a fresh one with the same two strings still counts as
   * changed and defeats `memo`.
   */
  frameLabels: { connectInput: string; connectOutput: string }
  /** Takes the place of the node's own while its group is raised. */
  displayZIndex?: number | undefined
  selected: boolean
  editing: boolean
  textEditorExpanded: boolean
  inputConnectionCount: number
  /** Of scripts: all their shots have videos. */
  downstreamNodesCreated?: boolean | undefined
  /**
   * Bears on the frame's controls as well as on the content, which gets 'preview' for 'full' and
   * 'thumbnail' for any other value.
   */
  renderDetail: CanvasRenderDetail
  connectionInteractionsEnabled: boolean
  mediaActive: boolean
  /**
   * Goes to the rule for the connection points, not to the content, which is told only
   * `mediaActive`.
   */
  mediaVisible: boolean
  groupDragging: boolean
  isConnecting: boolean
  isConnectingFrom: boolean
  isConnectingTo: boolean
  connectionTargetState?: ConnectionTargetState | undefined
  connectionTargetMessage?: string | undefined
  canConnectInput: boolean
  canConnectOutput: boolean
}

/** A node on the canvas. */
export const WorkbenchWindowNode = memo(function WorkbenchWindowNode(props: WorkbenchWindowNodeProps) {
  const { window, definition, selected, renderDetail } = props
  const editor = useCanvasEditor()
  // The capital letter matters: JSX takes a lower-case name for an HTML tag.
  const { Component } = definition
  // A node counts as expanded once either side exceeds its type's default: with a default of 300 ×
  // 200, a size of 300 × 201 is expanded and 300 × 200 is not. `updateData`, `actions` and `state`
  // are new at each render, so the content is drawn whenever this component is, and the `memo`
  // around the whole is what spares it.
  return (
    <CanvasWindowFrame
      window={window}
      displayZIndex={props.displayZIndex}
      selected={selected}
      getZoom={editor.getViewportZoom}
      frameTitle={window.title}
      labels={props.frameLabels}
      onSelect={editor.selectWindow}
      onBringToFront={editor.bringToFront}
      onMove={editor.moveWindow}
      onResize={editor.resizeWindow}
      onStartConnection={editor.startConnection}
      onCompleteConnection={editor.completeConnection}
      onGestureStart={editor.handleWindowGestureStart}
      onGestureEnd={editor.handleWindowGestureEnd}
      renderControls={shouldRenderCanvasWindowControls({ selected, renderDetail })}
      renderConnectionControls={shouldRenderCanvasConnectionControls({
        selected,
        visible: props.mediaVisible,
        interactionsEnabled: props.connectionInteractionsEnabled,
        isConnectionAnchor: props.isConnectingFrom || props.isConnectingTo,
      })}
      isConnecting={props.isConnecting}
      isConnectingFrom={props.isConnectingFrom}
      isConnectingTo={props.isConnectingTo}
      connectionTargetState={props.connectionTargetState}
      connectionTargetMessage={props.connectionTargetMessage}
      canConnectInput={props.canConnectInput}
      canConnectOutput={props.canConnectOutput}
    >
      <Component
        windowId={window.id}
        data={window.data}
        updateData={(patch) => editor.updateWindowData(window.id, patch)}
        actions={{}}
        state={{
          selected,
          editing: props.editing,
          editorExpanded: props.textEditorExpanded,
          expanded: window.width > definition.defaultSize.width || window.height > definition.defaultSize.height,
          inputConnectionCount: props.inputConnectionCount,
          downstreamNodesCreated: props.downstreamNodesCreated,
          mediaActive: props.mediaActive,
          mediaDetail: renderDetail === 'full' ? 'preview' : 'thumbnail',
        }}
      />
    </CanvasWindowFrame>
  )
})
