/*
 * Shows the toolbar for one canvas node. FloatingNodeTopBar follows the selection in the editor's
 * state and picks the bar's place: fixed at the top of the page, at a detached position, or above
 * the node. NodeTopBar draws the bar itself and can also stand inline elsewhere. It puts the
 * controls for the node's type on the left, through PrimaryControls, and the common ones on the
 * right: registering, downloading, deleting and opening. Changes go through the canvas editor, so
 * the bar holds no node state of its own.
 */
import { Maximize2, Minimize2, Trash2 } from 'lucide-react'
import { memo } from 'react'
import { createPortal } from 'react-dom'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { resolveCanvasNodePrimaryAction } from '#interface-rules/canvas/canvas-node-primary-action'
import { isScriptNodeGenerationActive } from '#interface-rules/canvas/is-canvas-node-workflow-active'
import { toRecord } from '#schema/record-reading'
import { classNames } from '../foundation/controls'
import { useI18n } from '../foundation/texts/i18n'
import { NodeBarButton } from '../generation-controls'
import { AboveCanvasBox } from '../workbench/chrome/above-canvas-box'
import { CanvasChromeBar, CanvasChromeRule } from '../workbench/chrome/canvas-chrome-bar'
import { detachedBarPlace } from '../workbench/chrome/detached-bar-place'
import { useCanvasEditor, useEditorState } from '../workbench/editor/editor-context'
import { areNodePanelsHidden, getSelectedWindow } from '../workbench/editor/editor-selectors'
import { resolveCanvasNodeMediaPreviewDetails } from '../workbench/media-preview/media-preview-details'
import { DownloadButton, findMediaToDownload } from './download-button'
import { ImageControls, VideoControls } from './media-controls'
import { ProviderAssetUploadButton } from './provider-asset-upload-button'
import { ScriptControls, TextControls, WorldAssetControls } from './story-controls'

/**
 * Leaves out position and size. Dragging a node therefore changes none of the bar's props, and the
 * memoized NodeTopBar can skip rendering.
 */
type BarNode = Pick<CanvasWindow, 'id' | 'type' | 'title' | 'data'>

/** In world units. */
const TITLE_HEIGHT = 24

/** Above the selected node, or above its text while that is open large. */
export function FloatingNodeTopBar() {
  const node = useEditorState(getSelectedWindow)
  const isExpanded = useEditorState((state) => state.expandedTextWindowId === node?.id)
  const isHidden = useEditorState(areNodePanelsHidden)
  const detached = detachedBarPlace.useValue()
  // This return must stay below the hooks above, since React needs the same hooks to run on every
  // render.
  if (!node) return null
  const { id, type, title, data } = node
  // The key gives each node a fresh bar, so that state such as an open menu doesn't carry over to
  // the next selection.
  const bar = <NodeTopBar key={id} {...{ id, type, title, data }} />
  // Comes before the check for hidden panels, so a text that is open large keeps its bar even
  // then. The portal takes the bar out of the canvas layer's DOM.
  if (isExpanded) return createPortal(<div className="fixed top-4 left-1/2 z-(--z-rail) -translate-x-1/2">{bar}</div>, document.body)
  if (isHidden) return null
  // The detached place is in screen pixels, with `x` as the bar's centre: the class shifts it left
  // by half its own width.
  if (detached) {
    const place = { left: detached.x, top: detached.y }
    return (
      <div className="fixed z-[calc(var(--z-canvas-chrome)+1)] w-max max-w-[calc(100vw-88px)] -translate-x-1/2" style={place}>
        {bar}
      </div>
    )
  }
  // Raises the box's top edge by the title's height, so the bar clears the title: a node at y 300
  // gives a box at y 276. The height is in world units because the node's position is.
  return (
    <AboveCanvasBox key={id} box={{ ...node, y: node.y - TITLE_HEIGHT }}>
      {bar}
    </AboveCanvasBox>
  )
}

/** What can be done with one node. `inline` is a row of the folder view's inspector. */
export const NodeTopBar = memo(function NodeTopBar({ inline = false, ...node }: BarNode & { inline?: boolean }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { id, type, data } = node
  const isExpanded = useEditorState((state) => state.expandedTextWindowId === id)
  // Undefined removes the download button, while media without a source keeps it, disabled. The
  // hash found here also decides whether an image node offers registration.
  const media = findMediaToDownload(node)
  // Only affects the label of the last button, "Go to this node" or "Open"; the click calls
  // `activateWindow` either way.
  const onlyFocuses = resolveCanvasNodePrimaryAction(type, resolveCanvasNodeMediaPreviewDetails(node) !== null) === 'focus'
  return (
    <CanvasChromeBar
      role="toolbar"
      aria-label={t('canvas.nodeTopBar.label')}
      data-canvas-node-panel="top"
      className={classNames('flex-wrap', inline && 'shadow-none')}
    >
      <PrimaryControls {...node} />
      <div className="group ml-auto flex items-center gap-0.5">
        <CanvasChromeRule className="group-first:hidden" />
        {type === 'image-generation' && media?.blobHash && <ProviderAssetUploadButton blobHash={media.blobHash} />}
        {media && <DownloadButton media={media} fileName={node.title} />}
        <NodeBarButton
          iconOnly
          icon={<Trash2 />}
          label={t('canvas.nodeMenu.delete')}
          disabled={toRecord(data.spreadsheetImportJob).status === 'processing'}
          onClick={() => void editor.requestDeleteWindow(id)}
        />
        <NodeBarButton
          iconOnly
          icon={isExpanded ? <Minimize2 /> : <Maximize2 />}
          label={t(isExpanded ? 'canvas.prompt.panel.minimize' : onlyFocuses ? 'canvas.nodeTopBar.focus' : 'canvas.nodeTopBar.open')}
          disabled={type === 'script' && isScriptNodeGenerationActive(data)}
          onClick={() => editor.activateWindow(id)}
        />
      </div>
    </CanvasChromeBar>
  )
})

/**
 * Chooses by type alone. A storyboard guide board gets no image controls here, although
 * `findMediaToDownload` treats it as an image.
 */
function PrimaryControls({ id, type, data }: BarNode) {
  switch (type) {
    case 'image-generation':
      return <ImageControls windowId={id} data={data} />
    case 'video-generation':
      return <VideoControls windowId={id} data={data} />
    case 'text-editor':
      return <TextControls windowId={id} data={data} />
    case 'script':
      return <ScriptControls windowId={id} data={data} />
    case 'world-asset':
      return <WorldAssetControls windowId={id} />
    // Audio and composition nodes end up here and keep just the common buttons. With null the
    // group of common buttons is the bar's first child, which hides the dividing rule in front of
    // it.
    default:
      return null
  }
}
