import { type DragEvent, useState } from 'react'
import { type CompositionClip, type CompositionMediaKind, getClipStart } from '#schema/canvas/composition/composition-clip'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import type { CompositionClock } from '../composition-clock'
import { compositionWorkflow } from '../composition-workflow'
import type { TimelineCommands } from '../timeline/use-timeline-commands'
import { createClipOfMaterial, importMaterial, readMaterialKind, uploadMaterial } from './material-clips'

export type MaterialUploads = ReturnType<typeof useMaterialUploads>

/** Brings materials into the film: from the library, chosen on the disk, or dropped anywhere on the cutting room. */
export function useMaterialUploads(windowId: string, clock: CompositionClock, commands: TimelineCommands) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const [state, setState] = useState<CompositionMediaKind | 'failed'>()

  /** To the clips as they are at this moment: an upload takes its time. False when the film takes none any more. */
  function append(material: CompositionClip): boolean {
    const current = compositionWorkflow(editor).readClips(windowId)
    const clip = createClipOfMaterial(material, current)
    if (!editor.isOpen() || !commands.commit([...current, clip], clip.id)) return false
    // The clock has yet to learn how long the film is now; the old end of a track lies within the old film.
    clock.seek(getClipStart(clip))
    return true
  }

  /** As a notice, which is seen wherever the user is by then. */
  const tellFailure = (description: string | undefined) =>
    appToast.error(t('canvas.compositionDialog.materials.uploadFailed'), { description })

  function choose(kind: CompositionMediaKind) {
    setState(kind)
    uploadMaterial(kind).then(
      (material) => {
        if (material && !append(material)) tellFailure(material.label)
        setState(undefined)
      },
      () => setState('failed'),
    )
  }

  /** One after another, in their order. */
  async function take(files: readonly File[]) {
    for (const file of files) {
      const kind = readMaterialKind(file)
      if (!kind) {
        const reason = file.type.startsWith('image/') ? 'picture' : 'neitherVideoNorAudio'
        tellFailure(interpolateMessage(t(`canvas.compositionDialog.materials.${reason}`), { name: file.name }))
        continue
      }
      setState(kind)
      try {
        if (!append(await importMaterial(kind, file))) throw new Error('The project was left meanwhile, or takes no changes.')
      } catch {
        tellFailure(file.name)
      }
    }
    setState(undefined)
  }

  const dropTarget = {
    onDragOver(event: DragEvent) {
      if (!event.dataTransfer.types.includes('Files')) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'copy'
    },
    onDrop(event: DragEvent) {
      const files = [...event.dataTransfer.files]
      if (files.length === 0) return
      event.preventDefault()
      void take(files)
    },
  }
  return { state, append, choose, dropTarget }
}
