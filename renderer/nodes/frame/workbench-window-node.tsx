/*
 * Draws one canvas node: a frame that passes gestures, connections and drops to the editor, and
 * within it the title and the content. The frame is drawn in any case, while title and content
 * wait until the filling turn lets them in. The content gets the display data, whereas the frame
 * and the title work from the window itself. A media size that the title reports goes back into
 * the node's data.
 */
import { memo } from 'react'
import { CanvasWindowFrame } from '#canvas/index'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { CANVAS_CORRECTION } from '#schema/canvas/canvas-history-commit'
import { canStartManualConnection } from '#interface-rules/canvas/connection-rules'
import { classNames } from '../../foundation/controls'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import {
  type CanvasRenderDetail,
  shouldRenderCanvasConnectionControls,
  shouldRenderCanvasWindowControls,
} from '../../workbench/viewport/canvas-render-plan'
import type { ModuleDefinition } from '../../workbench/node-types/module-definition'
import { useFillingTurn } from './filling-turns'
import { isSameCard } from './is-same-card'
import { NodeContent } from './node-content'
import './node-frame.css'
import { getNodeDisplayName, getNodeTypeTitle } from './node-frame-names'
import { NodeFrameTitle } from './node-frame-title'
import { getNodeResizeConstraint } from './node-resize-constraint'
import { useConnectionTarget } from './use-connection-target'
import { productionFocusActions } from '../../workbench/production-focus/production-focus'
import { useDisplayData, type NodeDisplay } from './use-node-display'

/** Only what is drawn: whatever the node does goes to the editor. */
export interface WorkbenchWindowNodeProps extends NodeDisplay {
  window: CanvasWindow
  definition: ModuleDefinition
  /**
   * The node is memoized with React's shallow comparison, so an object made anew by the parent at
   * each render would make the node render again even with the same words in it.
   */
  frameLabels: { connectInput: string; connectOutput: string }
  /** Takes the place of the node's own while its group is raised. */
  displayZIndex?: number | undefined
  selected: boolean
  /** The Tab key comes to this node. */
  isTabStop: boolean
  editing: boolean
  textEditorExpanded: boolean
  inputConnectionCount: number
  /** Of scripts: all their shots have videos. */
  hasAllShotVideos?: boolean | undefined
  /**
   * Sets the class of the frame, decides together with the selection whether window controls are
   * drawn, and makes the title compact when it is 'summary'.
   */
  renderDetail: CanvasRenderDetail
  /**
   * Bears on whether the connection controls are drawn. Which sides can connect at all depends on
   * the node's type alone.
   */
  connectionInteractionsEnabled: boolean
  mediaActive: boolean
  /**
   * Counts for more than the media: the filling turn and the choice to draw connection controls
   * use it too.
   */
  mediaVisible: boolean
  /** With what it holds. Of nodes that are far away or tiny, only the frame is drawn. */
  filled: boolean
  /** What it holds may follow when others have been drawn. */
  takesTurns?: boolean | undefined
  groupDragging: boolean
  /** Steps back, as another production is being looked at. */
  productionScopeDimmed?: boolean | undefined
  isConnecting: boolean
  /**
   * Being either end of the connection makes this node an anchor when the connection controls are
   * decided on.
   */
  isConnectingFrom: boolean
  isConnectingTo: boolean
}

/** A node on the canvas. */
export const WorkbenchWindowNode = memo(function WorkbenchWindowNode(props: WorkbenchWindowNodeProps) {
  const { window, definition, selected, renderDetail, mediaVisible, isConnecting, isConnectingFrom, isConnectingTo } = props
  const { id, type } = window
  const editor = useCanvasEditor()
  // The third argument is true for a node that takes no turns. It is also true for one that does
  // but is selected or being edited, as the user is at work on it.
  const isFilled = useFillingTurn(window, props.filled, !props.takesTurns || selected || props.editing, mediaVisible)
  // Spread into the frame after the connection flags, so a prop of the same name would replace
  // those written before it but not `canConnectInput` and `canConnectOutput`, which follow.
  const target = useConnectionTarget(editor, id, isConnecting)
  // Selecting goes through these actions for nodes of all types, hovering only for scripts. Other
  // nodes get no hover handler.
  const focus = productionFocusActions(editor)
  // The props are passed whole because they extend `NodeDisplay`. The result goes to the content
  // alone.
  const data = useDisplayData(window, props)
  const { t } = editor.get()
  return (
    <CanvasWindowFrame
      window={window}
      role="group"
      aria-label={`${getNodeTypeTitle(window, t)} ${getNodeDisplayName(window, t)}`}
      tabIndex={props.isTabStop ? 0 : -1}
      displayZIndex={props.displayZIndex}
      selected={selected}
      getZoom={editor.getViewportZoom}
      frameTitle={isFilled ? <EditableTitle {...{ editor, window, renderDetail }} /> : undefined}
      labels={props.frameLabels}
      className={classNames(
        `is-${renderDetail}-detail`,
        props.groupDragging && 'is-group-dragging',
        props.productionScopeDimmed && 'is-production-scope-dimmed',
      )}
      onPointerDownCapture={(event) => editor.pressSelectedWindow(id, event)}
      onSelect={focus.selectWindowWithProductionScope}
      onBringToFront={editor.bringToFront}
      onMove={editor.moveWindow}
      onResize={editor.resizeWindow}
      resizeConstraint={getNodeResizeConstraint(type)}
      onActivate={editor.activateWindow}
      onStartConnection={editor.startConnection}
      onCompleteConnection={editor.completeConnection}
      onGestureStart={editor.handleWindowGestureStart}
      onGestureEnd={editor.handleWindowGestureEnd}
      onHoverChange={type === 'script' ? focus.handleProductionHoverChange : undefined}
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
      {isFilled && (
        <NodeContent
          window={window}
          definition={definition}
          data={data}
          renderDetail={renderDetail}
          selected={selected}
          editing={props.editing}
          textEditorExpanded={props.textEditorExpanded}
          inputConnectionCount={props.inputConnectionCount}
          hasAllShotVideos={props.hasAllShotVideos}
          mediaActive={props.mediaActive}
          mediaVisible={mediaVisible}
        />
      )}
    </CanvasWindowFrame>
  )
})

interface EditableTitleProps {
  editor: CanvasEditor
  window: CanvasWindow
  renderDetail: CanvasRenderDetail
}

/**
 * `isSameCard` takes the place of the shallow comparison. When it returns true, the title keeps
 * its earlier props, and its media callback keeps the earlier window, of which `storeMediaSize`
 * reads only the id and the type.
 */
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

/**
 * Writes the size under the field names of the node's type: 1920 by 1080 becomes `imageWidth` 1920
 * and `imageHeight` 1080 on an image node, `videoWidth` and `videoHeight` on a video node. Nodes
 * of other types are left alone. Both writes are passed as corrections, not as plain updates.
 */
function storeMediaSize(editor: CanvasEditor, { id, type }: CanvasWindow, { width, height }: CanvasSize) {
  if (type === 'image-generation') editor.updateWindowData(id, { imageWidth: width, imageHeight: height }, CANVAS_CORRECTION)
  else if (type === 'video-generation') editor.updateWindowData(id, { videoWidth: width, videoHeight: height }, CANVAS_CORRECTION)
}
