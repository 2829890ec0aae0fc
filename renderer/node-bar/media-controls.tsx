/*
 * Supplies the controls in the node bar that are specific to image and video nodes. Both
 * components work out from the node's data whether editing is possible and, if not, which reason
 * to show. Their buttons mostly don't do the work themselves: they put a dialog request for this
 * window into `editDialog`, or call the editor. Both share UpscaleButton, which can also resume an
 * upscale instead of opening its dialog. The history is offered separately from the editing
 * buttons, under looser conditions.
 */
import { Film, Globe, ImageUpscale } from 'lucide-react'
import { unrecordedUserCanvasCommit } from '#schema/canvas/canvas-history-commit'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import type { ImageGenerationData, MediaGenerationState, VideoGenerationData } from '#schema/canvas/node-data'
import { visibleImageGenerationUrl } from '#schema/canvas/visible-images'
import { createUpscaleRecoveryPatch } from '#interface-rules/image-editing/edit-runs'
import { useI18n } from '../foundation/texts/i18n'
import { NodeBarButton } from '../generation-controls'
import { localStore } from '../library/local-store'
import { getVideoUrl } from '../nodes/media/node-media'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import { guideBoardBarSlot } from '../workbench/features/node-bar-slots'
import { editDialog } from '../image-editing/edit-dialog-state'
import { CanvasMediaHistoryPopover } from '../image-editing/history/media-history-popover'
import { ImageEditingPopover } from './image-editing-popover'
import { SlotControls } from './slot-controls'

/**
 * The history popover stands outside the `isEditable` check, so a node that shows no image, or a
 * motion board, still gives access to its versions.
 */
export function ImageControls({ windowId, data }: { windowId: string; data: ImageGenerationData }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const isEditable = visibleImageGenerationUrl(data) !== null && data.targetAsset?.kind !== 'motion_board'

  // The first reason that applies wins: a node that is generating and has no stored image yet
  // reports the running generation. Undefined means that editing is possible. The button for
  // saving to a World does not depend on this; it stays enabled whenever the image is editable.
  function findObstacle() {
    if (isGenerationRunning(data)) return t('canvas.imageEditor.generationActive')
    if (!data.imageBlobHash) return t('canvas.imageEditor.sourceUnavailable')
    // A hash alone is not enough, because the stored file is reached through the local store.
    return localStore() ? undefined : t('canvas.mediaHistory.restartRequired')
  }

  return (
    <>
      {isEditable && (
        <>
          <ImageEditingPopover obstacle={findObstacle()} onRun={(kind) => editDialog.set(editor, { windowId, kind })} />
          <UpscaleButton windowId={windowId} data={data} obstacle={findObstacle()} />
          <NodeBarButton
            icon={<Globe />}
            label={t('canvas.imageManagement.title')}
            onClick={() => editDialog.set(editor, { windowId, kind: 'management' })}
          />
        </>
      )}
      <CanvasMediaHistoryPopover windowId={windowId} imageData={data} shownBlobHash={data.imageBlobHash} />
    </>
  )
}

/**
 * A video that has an address but is not stored still shows its buttons, disabled and with a
 * reason. The frame inspector opens through `activateWindow`, the same call that the bar's last
 * button makes.
 */
export function VideoControls({ windowId, data }: { windowId: string; data: VideoGenerationData }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const isStored = Boolean(data.videoBlobHash && localStore())
  // Holds a text key, or false when nothing is in the way; it becomes undefined below because
  // UpscaleButton tests for exactly that. A running generation comes before a missing file.
  const obstacle = isGenerationRunning(data) ? 'canvas.imageEditor.generationActive' : !isStored && 'mediaUpscale.sourceUnavailable'
  return (
    <>
      <SlotControls slot={guideBoardBarSlot} windowId={windowId} />
      {getVideoUrl(data) && (
        <>
          <UpscaleButton windowId={windowId} data={data} obstacle={obstacle ? t(obstacle) : undefined} />
          <NodeBarButton
            icon={<Film />}
            label={t('canvas.frameInspector.title')}
            tooltip={t(isStored ? 'canvas.nodeTopBar.frameInspectorDescription' : 'canvas.nodeTopBar.frameInspectorUnavailable')}
            disabled={!isStored}
            onClick={() => editor.activateWindow(windowId)}
          />
        </>
      )}
      {data.videoBlobHash && <CanvasMediaHistoryPopover windowId={windowId} shownBlobHash={data.videoBlobHash} />}
    </>
  )
}

/**
 * Any obstacle text disables the button, even an empty one, since only undefined counts as free.
 */
function UpscaleButton({ windowId, data, obstacle }: { windowId: string; data: MediaGenerationState; obstacle: string | undefined }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()

  function openMediaUpscale() {
    // A recovery patch takes precedence over the dialog: it is written straight into the node's
    // data, under the label `generation.retry`, and the user isn't asked for settings again. Only
    // without a patch does the click open the dialog.
    const recovery = createUpscaleRecoveryPatch(windowId, data)
    if (recovery) editor.updateWindowData(windowId, recovery, unrecordedUserCanvasCommit('generation.retry'))
    else editDialog.set(editor, { windowId, kind: 'upscale' })
  }

  return (
    <NodeBarButton
      iconOnly
      icon={<ImageUpscale />}
      label={t('mediaUpscale.action')}
      tooltip={obstacle}
      disabled={obstacle !== undefined}
      onClick={openMediaUpscale}
    />
  )
}
