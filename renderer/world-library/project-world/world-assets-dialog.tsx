/*
 * Shows the project's world and its assets in a large dialog over the canvas. Two pieces of state
 * per editor steer it: whether the dialog is open, and the choice of assets that a node may be
 * waiting for. A project without a world goes through the question of worldBinding first, and the
 * dialog opens only if that ends with a bound world. Every way of closing leads to
 * closeWorldAssets, which resets both.
 */
import { useRef } from 'react'
import { Dialog, DialogContent } from '../../foundation/overlays'
import type { LeaveGuard } from '../../library/interface-parts'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { createFeatureState } from '../../workbench/features/feature-state'
import { worldAssetChoice, worldAssetChoiceActions } from '../../workbench/node-actions/world-asset-choice'
import { worldDraftActions } from '../../workbench/node-actions/world-draft-actions'
import { WorldAssetWorkspace } from '../world-asset-workspace'
import { worldBinding } from './world-binding'

const worldAssetsDialogOpen = createFeatureState(false)

/** A project without a world is asked for one first. */
export async function openWorldAssets(editor: CanvasEditor): Promise<void> {
  // The question resolves to true only once the editor shows the chosen world, so the dialog has
  // its bundle when it opens. False, as after a cancel, also drops the waiting choice of assets.
  const isBound = editor.get().project.activeWorldId !== null || (await worldBinding(editor).requestWorldSelect())
  if (isBound) worldAssetsDialogOpen.set(editor, true)
  else closeWorldAssets(editor)
}

/**
 * Clears the choice as well, or its references would still be there when the dialog is next
 * opened.
 */
export function closeWorldAssets(editor: CanvasEditor): void {
  worldAssetsDialogOpen.set(editor, false)
  worldAssetChoice.set(editor, null)
}

/** The project's world, over its canvas. */
export function WorldAssetsDialog() {
  // The content is mounted only while the dialog is open, so each opening starts with fresh
  // component state.
  return worldAssetsDialogOpen.useValue() && <OpenDialog />
}

function OpenDialog() {
  const editor = useCanvasEditor()
  const bundle = useEditorState((state) => state.activeWorld)
  const projectId = useEditorState((state) => state.project.id)
  const references = worldAssetChoice.useValue()?.references
  // The workspace can put a guard here. A request to close the dialog then hands `close` to the
  // guard instead of calling it, so the guard can hold the closing back.
  const leaveGuardRef = useRef<LeaveGuard>(null)
  const close = () => closeWorldAssets(editor)
  return (
    <Dialog open onOpenChange={() => (leaveGuardRef.current ? leaveGuardRef.current(close) : close())}>
      <DialogContent
        showCloseButton={false}
        aria-describedby={undefined}
        className="flex h-[calc(100dvh-4rem)] max-h-none w-[calc(100vw-4rem)] max-w-360 flex-col overflow-hidden"
      >
        <WorldAssetWorkspace
          surface="panel"
          showDialogClose
          {...{ bundle, projectId, leaveGuardRef }}
          referenceSelectionContext={references}
          onClose={close}
          onCreateAssetNodes={worldAssetChoiceActions(editor).applyWorldAssetsFromDialog}
          onRenameDraftSourceNode={async (draft, name) => worldDraftActions(editor).renameDraftSourceNodeInCurrentDocument(draft, name)}
        />
      </DialogContent>
    </Dialog>
  )
}
