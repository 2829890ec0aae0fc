import { useContext } from 'react'
import type { AssetCard } from '#interface-rules/world-assets/index'
import { editWorldAsset } from '../workbench/editing/world-asset-edits'
import { EditorContext } from '../workbench/editor/editor-context'

/** Runs a change of an asset of the World. Over a canvas, it is an undo step there. */
export type EditAsset = <Result>(asset: Pick<AssetCard, 'kind' | 'id'>, change: () => Promise<Result>) => Promise<Result>

export function useAssetEdits(worldId: string, undoScreen?: string): EditAsset {
  const editor = useContext(EditorContext)
  return ({ kind, id }, change) => (editor ? editWorldAsset(editor, { worldId, kind, entityId: id }, change, undoScreen) : change())
}
