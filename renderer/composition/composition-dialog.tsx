import { useMemo, useState } from 'react'
import { getCompositionDuration, readCompositionClips } from '#schema/canvas/composition/composition-clip'
import { getCompositionExportBlocker, resolveCompositionOutputSize } from '#schema/canvas/composition/composition-export'
import type { CompositionData } from '#schema/canvas/composition/composition-record'
import { getConnectedCompositionMaterials } from '#schema/canvas/composition/connected-videos'
import { getCompositionExportPreset } from '#schema/canvas/composition/export-presets'
import { compactMainTrackClips } from '#schema/canvas/composition/main-track'
import { useAbsentMedia } from '../foundation/media'
import { FullscreenDialogContent, Dialog } from '../foundation/overlays'
import { useI18n } from '../foundation/texts/i18n'
import { useCanvasEditor, useEditorState } from '../workbench/editor/editor-context'
import { formatAbsentClips } from './absent-clips'
import { useCompositionClock } from './composition-clock'
import { CompositionHeader } from './composition-header'
import { CompositionStatusBar, formatCompositionExportBlocker } from './composition-status-bar'
import { compositionDialog, compositionWorkflow } from './composition-workflow'
import { CompositionPreviewPlayer } from './preview/composition-preview-player'
import { CompositionSidePanel } from './side-panel/composition-side-panel'
import { useMaterialUploads } from './side-panel/use-material-uploads'
import { CompositionTimeline } from './timeline/composition-timeline'
import { useTimelineCommands } from './timeline/use-timeline-commands'

/** The cutting room of one composition. It keeps no copy: every edit goes into the node at once. */
export function CompositionDialog({ windowId }: { windowId: string }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const workflow = compositionWorkflow(editor)
  const document = useEditorState((state) => state.document)
  const { undoScreens, redoScreens } = useEditorState((state) => state.historyState)
  const node = document.windows.find(({ id }) => id === windowId)
  const data: CompositionData = node?.data ?? {}
  const clips = useMemo(() => compactMainTrackClips(readCompositionClips(data.clips)), [data.clips])
  const materials = useMemo(() => getConnectedCompositionMaterials(windowId, document), [windowId, document])
  const clock = useCompositionClock(getCompositionDuration(clips))
  const [selectedId, setSelectedId] = useState<string | null>(null)

  const blocker = getCompositionExportBlocker(data, clips)
  const absent = useAbsentMedia()
  const blockerLabel = blocker ? formatCompositionExportBlocker(blocker, t) : formatAbsentClips(clips, absent, t)
  const size = resolveCompositionOutputSize(data, clips)
  const editing = { clips, clock, selected: clips.find(({ id }) => id === selectedId), onSelect: setSelectedId }
  const history = {
    canUndo: undoScreens.includes(windowId),
    canRedo: redoScreens.includes(windowId),
    undo: () => editor.undoOnScreen(windowId),
    redo: () => editor.redoOnScreen(windowId),
  }
  const commands = useTimelineCommands(editing, history, (edited) => workflow.updateCompositionClips(windowId, edited))
  const uploads = useMaterialUploads(windowId, clock, commands)
  return (
    <Dialog open onOpenChange={() => compositionDialog.set(editor, null)}>
      <FullscreenDialogContent
        aria-describedby={undefined}
        {...uploads.dropTarget}
        onOpenAutoFocus={(event) => {
          // On a button, Space would press that instead of playing.
          event.preventDefault()
          if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus()
        }}
      >
        <div className="grid h-full grid-cols-1 grid-rows-[auto_minmax(0,1fr)_auto]">
          <CompositionHeader
            {...{ windowId, data, clips, blockerLabel }}
            title={node?.title}
            canResetOrder={data.clipOrderMode === 'manual' && materials.length > 1}
          />
          <div className="grid min-h-0 grid-cols-[clamp(300px,26vw,440px)_minmax(0,1fr)] grid-rows-1">
            <CompositionSidePanel {...editing} {...{ windowId, data, materials, commands, uploads }} title={node?.title ?? ''} />
            <div className="grid min-h-0 grid-cols-1 grid-rows-[minmax(220px,1fr)_clamp(300px,40vh,460px)]">
              <CompositionPreviewPlayer clips={clips} clock={clock} {...size} />
              <CompositionTimeline {...editing} commands={commands} fps={getCompositionExportPreset(data.exportPresetId).fps} />
            </div>
          </div>
          <CompositionStatusBar {...{ data, clips, size, blockerLabel }} />
        </div>
      </FullscreenDialogContent>
    </Dialog>
  )
}
