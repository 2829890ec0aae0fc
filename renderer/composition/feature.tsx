/*
 * Plugs the cutting room into the canvas: a slot sets which film is open, and the layer shows its
 * dialog, while it also keeps export outcomes and finished-film notices tied to the current
 * editor.
 */
import { lazy, Suspense, useEffect } from 'react'
import { WindowCover } from '../foundation/overlays'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { compositionDialogSlot } from '../workbench/features/workbench-slots'
import { compositionDialog, receiveExportOutcomes } from './composition-workflow'
import { offerFinishedFilms } from './offer-finished-films'

const CompositionDialog = lazy(async () => ({ default: (await import('./composition-dialog')).CompositionDialog }))

export const compositionFeature: CanvasFeature = {
  Layer: CompositionLayer,
  fills: [compositionDialogSlot.fill((editor) => (windowId) => compositionDialog.set(editor, { windowId }))],
}

function CompositionLayer() {
  const editor = useCanvasEditor()
  // Both effects return their cleanup, so a change of editor ends the old registration first.
  useEffect(() => receiveExportOutcomes(editor), [editor])
  useEffect(() => offerFinishedFilms(editor), [editor])
  // The key below remounts the dialog when another film is opened, so no state carries over.
  const opened = compositionDialog.useValue()
  return (
    opened && (
      <Suspense fallback={<WindowCover />}>
        <CompositionDialog key={opened.windowId} windowId={opened.windowId} />
      </Suspense>
    )
  )
}
