import { useContext } from 'react'
import { EditorContext } from '../editor/editor-context'
import { type EditedInWorld, editWorld } from './world-edits'

/** Where assets are edited, be it over the canvas or on the screen of a node. */
export const worldScreenOf = (undoScreen?: string) => (undoScreen ? `${undoScreen}/world` : 'world')

/** Runs a change of one of a World's assets. Over a canvas, it is an undo step there. */
export function useAssetEdits(worldId: string, undoScreen?: string) {
  const editor = useContext(EditorContext)
  return <Result>({ kind, id }: Pick<EditedInWorld, 'kind' | 'id'>, change: () => Promise<Result>): Promise<Result> =>
    editor ? editWorld(editor, { worldId, kind, id }, change, { screen: worldScreenOf(undoScreen) }) : change()
}

/** The same for the World's own name and style. */
export function useWorldEdits(worldId: string) {
  const edit = useAssetEdits(worldId)
  return <Result>(change: () => Promise<Result>): Promise<Result> => edit({ kind: 'world', id: worldId }, change)
}
