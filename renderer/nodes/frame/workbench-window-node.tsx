import { memo, useMemo } from 'react'
import { CanvasWindowFrame } from '#canvas/index'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { canStartManualConnection } from '#schema/canvas/connection-rules'
import type { JsonRecord } from '#schema/record-reading'
import { classNames } from '../../foundation/controls'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import {
  type CanvasRenderDetail,
  shouldRenderCanvasConnectionControls,
  shouldRenderCanvasWindowControls,
} from '../../workbench/viewport/canvas-render-plan'
import type { ModuleDefinition } from '../../workbench/node-types/module-definition'
import { isSameCard } from './is-same-card'
import { NodeContent } from './node-content'
import './node-frame.css'
import { NodeFrameTitle } from './node-frame-title'
import { getNodeResizeConstraint } from './node-resize-constraint'
import { useConnectionTarget } from './use-connection-target'

/** Only what is drawn: whatever the node does goes to the editor. */
export interface WorkbenchWindowNodeProps {
  window: CanvasWindow
  definition: ModuleDefinition
  frameLabels: { connectInput: string; connectOutput: string }
  /** Takes the place of the node's own while its group is raised. */
  displayZIndex?: number | undefined
  /** Of world assets: what is shown instead of the stored generation. */
  displayImageGeneration?: JsonRecord | undefined
  /** Of world assets: the picture was made in a style that the world no longer has. */
  worldAssetStyleStale?: boolean | undefined
  selected: boolean
  editing: boolean
  textEditorExpanded: boolean
  inputConnectionCount: number
  /** Of scripts: all their shots have videos. */
  downstreamNodesCreated?: boolean | undefined
  renderDetail: CanvasRenderDetail
  connectionInteractionsEnabled: boolean
  mediaActive: boolean
  mediaVisible: boolean
  /** Near the screen. Of other nodes only the frame is drawn. */
  near: boolean
  groupDragging: boolean
  /** Steps back, as another production is being looked at. */
  productionScopeDimmed?: boolean | undefined
  /** Of scripts. */
  onProductionHoverChange?: ((windowId: string, isHovered: boolean) => void) | undefined
  isConnecting: boolean
  isConnectingFrom: boolean
  isConnectingTo: boolean
}

/** A node on the canvas. */
export const WorkbenchWindowNode = memo(function WorkbenchWindowNode(props: WorkbenchWindowNodeProps) {
  const { window, definition, selected, renderDetail, mediaVisible, isConnecting, isConnectingFrom, isConnectingTo } = props
  const { id, type } = window
  const editor = useCanvasEditor()
  const target = useConnectionTarget(editor, id, isConnecting)
  const data = useDisplayData(props)
  return (
    <CanvasWindowFrame
      window={window}
      displayZIndex={props.displayZIndex}
      selected={selected}
      getZoom={editor.getViewportZoom}
      frameTitle={props.near ? <EditableTitle {...{ editor, window, renderDetail }} /> : undefined}
      labels={props.frameLabels}
      className={classNames(
        `is-${renderDetail}-detail`,
        props.groupDragging && 'is-group-dragging',
        props.productionScopeDimmed && 'is-production-scope-dimmed',
      )}
      onPointerDownCapture={(event) => editor.pressSelectedWindow(id, event)}
      onSelect={editor.selectWindow}
      onBringToFront={editor.bringToFront}
      onMove={editor.moveWindow}
      onResize={editor.resizeWindow}
      resizeConstraint={getNodeResizeConstraint(type)}
      onActivate={editor.activateWindow}
      onStartConnection={editor.startConnection}
      onCompleteConnection={editor.completeConnection}
      onGestureStart={editor.handleWindowGestureStart}
      onGestureEnd={editor.handleWindowGestureEnd}
      onHoverChange={type === 'script' ? props.onProductionHoverChange : undefined}
      onDragOver={editor.handleCanvasDragOver}
      onDrop={(event) => editor.handleWorldAssetDropOnWindow(event, window)}
      renderControls={shouldRenderCanvasWindowControls({ selected, renderDetail })}
      renderConnectionControls={shouldRenderCanvasConnectionControls({
        selected,
        visible: mediaVisible,
        interactionsEnabled: props.connectionInteractionsEnabled,
        isConnectionAnchor: isConnectingFrom || isConnectingTo,
      })}
      isConnecting={isConnecting}
      isConnectingFrom={isConnectingFrom}
      isConnectingTo={isConnectingTo}
      {...target}
      canConnectInput={canStartManualConnection(type, 'incoming')}
      canConnectOutput={canStartManualConnection(type, 'outgoing')}
    >
      {props.near && (
        <NodeContent
          window={window}
          definition={definition}
          data={data}
          renderDetail={renderDetail}
          selected={selected}
          editing={props.editing}
          textEditorExpanded={props.textEditorExpanded}
          inputConnectionCount={props.inputConnectionCount}
          downstreamNodesCreated={props.downstreamNodesCreated}
          mediaActive={props.mediaActive}
          mediaVisible={mediaVisible}
        />
      )}
    </CanvasWindowFrame>
  )
})

/** What the card shows. It is never written back. */
function useDisplayData({ window, displayImageGeneration, worldAssetStyleStale }: WorkbenchWindowNodeProps): JsonRecord {
  const { type, data } = window
  return useMemo(() => {
    if (type !== 'world-asset' || !(displayImageGeneration || worldAssetStyleStale)) return data
    return {
      ...data,
      ...(displayImageGeneration && { imageGeneration: displayImageGeneration }),
      ...(worldAssetStyleStale && { styleStale: true }),
    }
  }, [type, data, displayImageGeneration, worldAssetStyleStale])
}

interface EditableTitleProps {
  editor: CanvasEditor
  window: CanvasWindow
  renderDetail: CanvasRenderDetail
}

const EditableTitle = memo(function EditableTitle({ editor, window, renderDetail }: EditableTitleProps) {
  return (
    <NodeFrameTitle
      window={window}
      compact={renderDetail === 'summary'}
      onMediaResolution={(size) => storeMediaSize(editor, window, size)}
      onRename={editor.renameWindow}
      onValidateRename={editor.validateWindowName}
      onInvalidRename={editor.warnDuplicateWindowName}
    />
  )
}, isSameCard)

function storeMediaSize(editor: CanvasEditor, { id, type }: CanvasWindow, { width, height }: CanvasSize) {
  if (type === 'image-generation') editor.updateWindowDataWithoutHistory(id, { imageWidth: width, imageHeight: height })
  else if (type === 'video-generation') editor.updateWindowDataWithoutHistory(id, { videoWidth: width, videoHeight: height })
}
