/*
 * Plugs the handling of a project's world into the canvas workbench. The layer mounts the dialogs,
 * the asset editor and the sync notice together, and each decides from its own state whether it
 * has something to show. The fills hand the workbench functions that are tied to one editor, so a
 * caller reaches these parts through the slots without importing them.
 */
import { worldStyleControlRef } from '../../workbench/chrome/world-style-control-ref'
import type { CanvasFeature } from '../../workbench/features/canvas-feature'
import { customStyleEditorSlot, worldAccessSlot, worldAssetEditorSlot } from '../../workbench/features/workbench-slots'
import { NodeAssetEditor, worldAssetEditorTarget } from './node-asset-editor'
import { ProjectDraftsDialog } from './project-drafts-dialog'
import { ProjectSyncNotice } from './project-sync-notice'
import { closeWorldAssets, openWorldAssets, WorldAssetsDialog } from './world-assets-dialog'
import { worldBinding } from './world-binding'
import { WorldBindingDialogs } from './world-binding-dialogs'

export const projectWorldFeature: CanvasFeature = {
  Layer: () => (
    <>
      <WorldBindingDialogs />
      <WorldAssetsDialog />
      <ProjectDraftsDialog />
      <NodeAssetEditor />
      <ProjectSyncNotice />
    </>
  ),
  fills: [
    worldAccessSlot.fill((editor) => ({
      requestWorldSelect: () => worldBinding(editor).requestWorldSelect(),
      // Opening may wait until the user has chosen a world, so the promise is dropped and the
      // caller isn't held up.
      openWorldAssets: () => void openWorldAssets(editor),
      closeWorldAssets: () => closeWorldAssets(editor),
    })),
    worldAssetEditorSlot.fill((editor) => (target) => worldAssetEditorTarget.set(editor, target)),
    customStyleEditorSlot.fill((editor) => () => worldStyleControlRef(editor).current?.openCustomStyleEditor()),
  ],
}
