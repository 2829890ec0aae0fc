/*
 * Opens the asset workspace on a single asset for as long as the editor's state holds a target.
 * Whoever sets the target opens it; closing the editor or deleting the asset sets it back to null.
 */
import type { WorldAssetEditorTarget } from '#interface-rules/image-editing/image-management'
import { useWorldQuery } from '../../library/worlds/world-queries'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { createFeatureState } from '../../workbench/features/feature-state'
import { WorldAssetWorkspace } from '../world-asset-workspace'

export const worldAssetEditorTarget = createFeatureState<WorldAssetEditorTarget | null>(null)

/** The editor of the asset that a node shows, which may be of another world than the project's. */
export function NodeAssetEditor() {
  const editor = useCanvasEditor()
  const target = worldAssetEditorTarget.useValue()
  const projectId = useEditorState((state) => state.project.id)
  // Null while the target's world is still loading, and when there is no target.
  const bundle = useWorldQuery(target?.worldId).data ?? null
  // Comes after the hooks, which React needs to run in the same order on every render.
  if (!target) return null
  const close = () => worldAssetEditorTarget.set(editor, null)
  return (
    <WorldAssetWorkspace
      key={target.id}
      editorOnly
      surface="panel"
      {...{ bundle, projectId }}
      initialEditingAsset={{ kind: target.kind, id: target.id }}
      onEditorOpenChange={close}
      onAssetDeleted={close}
    />
  )
}
