import { useMemo, useState } from 'react'
import { type CompositionClip, type CompositionMediaKind, getClipStart } from '#schema/canvas/composition/composition-clip'
import { type CompositionData, readExportHistory } from '#schema/canvas/composition/composition-record'
import { isTransitionEligible } from '#schema/canvas/composition/main-track'
import { editClip } from '#timeline/timeline-edits'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { compositionWorkflow } from '../composition-workflow'
import type { ClipEditing, TimelineCommands } from '../timeline/use-timeline-commands'
import { CompositionClipInspector } from './composition-clip-inspector'
import { CompositionExportHistory } from './composition-export-history'
import { createClipOfMaterial, listMaterials, uploadMaterial } from './material-clips'
import { MaterialLibrary } from './material-library'

interface CompositionSidePanelProps extends ClipEditing {
  windowId: string
  title: string
  data: CompositionData
  /** Of the connected videos. */
  materials: readonly CompositionClip[]
  commands: TimelineCommands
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
  onSelect,
}: CompositionSidePanelProps) {
  const editor = useCanvasEditor()
  const workflow = compositionWorkflow(editor)
  const [showsExports, setShowsExports] = useState(false)
  const [layout, setLayout] = useState<LibraryViewMode>('cards')
  const [upload, setUpload] = useState<CompositionMediaKind | 'failed'>()
  const materials = useMemo(() => listMaterials(connected, clips), [connected, clips])

  /** To the clips as they are at this moment: an upload takes its time. */
  function append(material: CompositionClip) {
    const current = workflow.readClips(windowId)
    const clip = createClipOfMaterial(material, current)
    if (!editor.isOpen() || !commands.commit([...current, clip], clip.id)) return
    // The clock has yet to learn how long the film is now; the old end of a track lies within the old film.
    clock.seek(getClipStart(clip))
  }

  function handleUpload(kind: CompositionMediaKind) {
    setUpload(kind)
    uploadMaterial(kind).then(
      (material) => {
        if (material) append(material)
        setUpload(undefined)
      },
      () => setUpload('failed'),
    )
  }

  function handleMaterialSelect(material: CompositionClip) {
    const clip = clips.find(({ blobHash }) => blobHash === material.blobHash)
    onSelect(clip?.id ?? null)
    clock.pause()
    clock.seek(getClipStart(clip ?? material))
  }

  function updateClip(clipId: string, patch: Partial<CompositionClip>) {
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
          composing={data.status === 'composing'}
          onBack={() => setShowsExports(false)}
          onRetry={() => void workflow.runComposition(windowId)}
        />
      ) : (
        <MaterialLibrary
          {...{ materials, layout, upload }}
          onLayoutChange={setLayout}
          onShowExports={() => setShowsExports(true)}
          onUpload={handleUpload}
          onSelect={handleMaterialSelect}
          onAdd={(material) => {
            clock.pause()
            append(material)
          }}
        />
      )}
    </aside>
  )
}
