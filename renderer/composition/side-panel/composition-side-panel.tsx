/*
 * Chooses what stands beside the film: the inspector of a selected clip, else the export history,
 * else the material library. The materials are derived from the connected videos and the clips of
 * the film. Changes to a clip and new clips reach the film through the timeline commands and the
 * uploads, while the retry of an export goes straight to the workflow.
 */
import { useMemo, useState } from 'react'
import { type CompositionClip, getClipStart } from '#schema/canvas/composition/composition-clip'
import { type CompositionData, readExportHistory } from '#schema/canvas/composition/composition-record'
import { isTransitionEligible } from '#schema/canvas/composition/main-track'
import { editClip } from '#timeline/timeline-edits'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { useRunningExport } from '../../library/film-exports'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { compositionWorkflow } from '../composition-workflow'
import type { ClipEditing, TimelineCommands } from '../timeline/use-timeline-commands'
import { CompositionClipInspector } from './composition-clip-inspector'
import { CompositionExportHistory } from './composition-export-history'
import { listMaterials } from './material-clips'
import { MaterialLibrary } from './material-library'
import type { MaterialUploads } from './use-material-uploads'

interface CompositionSidePanelProps extends ClipEditing {
  windowId: string
  title: string
  data: CompositionData
  /** Of the connected videos. */
  materials: readonly CompositionClip[]
  commands: TimelineCommands
  uploads: MaterialUploads
}

/** The materials or the exports; while a clip is selected, its inspector. */
export function CompositionSidePanel({
  windowId,
  title,
  data,
  materials: connected,
  clips,
  selected,
  clock,
  commands,
  uploads,
  onSelect,
}: CompositionSidePanelProps) {
  const editor = useCanvasEditor()
  const workflow = compositionWorkflow(editor)
  const running = useRunningExport(data)
  const [showsExports, setShowsExports] = useState(false)
  // Kept here because the library is unmounted while the inspector or the exports take its place,
  // and would come back with the default layout.
  const [layout, setLayout] = useState<LibraryViewMode>('cards')
  // Where a clip uses the file of a connected video, the connected one is listed, since it comes
  // first.
  const materials = useMemo(() => listMaterials(connected, clips), [connected, clips])

  function handleMaterialSelect(material: CompositionClip) {
    // Of several clips with the same file, the first in the list is found. A material that no clip
    // uses clears the selection.
    const clip = clips.find(({ blobHash }) => blobHash === material.blobHash)
    onSelect(clip?.id ?? null)
    clock.pause()
    clock.seek(getClipStart(clip ?? material))
  }

  function updateClip(clipId: string, patch: Partial<CompositionClip>) {
    // The clips are read anew, not taken from the props, so that a patch is applied to the film as
    // it is now. Clips with another id are passed on untouched.
    commands.commit(workflow.readClips(windowId).map((clip) => (clip.id === clipId ? editClip(clip, patch) : clip)))
  }

  return (
    <aside className="flex min-h-0 flex-col border-e border-border">
      {selected ? (
        <CompositionClipInspector
          key={selected.id}
          clip={selected}
          canTransition={isTransitionEligible(selected, clips)}
          onBack={() => onSelect(null)}
          onUpdate={(patch) => updateClip(selected.id, patch)}
        />
      ) : showsExports ? (
        <CompositionExportHistory
          title={title}
          records={readExportHistory(data.exportHistory)}
          composing={data.status === 'composing' || running !== undefined}
          onBack={() => setShowsExports(false)}
          onRetry={() => void workflow.runComposition(windowId)}
        />
      ) : (
        <MaterialLibrary
          {...{ materials, layout }}
          upload={uploads.state}
          onLayoutChange={setLayout}
          onShowExports={() => setShowsExports(true)}
          onUpload={uploads.choose}
          onSelect={handleMaterialSelect}
          onAdd={(material) => {
            // Playback stops first, because a successful append moves the playhead to the start of
            // the new clip.
            clock.pause()
            uploads.append(material)
          }}
        />
      )}
    </aside>
  )
}
