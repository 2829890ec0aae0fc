import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { chooseStoryboardFormat, hasSettledFormat, readStoryboardFormat } from '#schema/canvas/script-videos/storyboard-format'
import type { VideoAspectRatioId } from '#schema/production/shots/shot-generation-contract'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'

/** What the open project orders for that storyboard unless the user chooses otherwise. */
export const readFormatOfScript = (editor: CanvasEditor, scriptWindowId: string): VideoAspectRatioId =>
  readStoryboardFormat(editor.documentRef.current.windows, scriptWindowId, editor.get().showAspectRatioId)

/** Until somebody has filmed here or in a project before, the first order asks which format it shall be. */
export const isFormatOpen = (editor: CanvasEditor): boolean =>
  !hasSettledFormat(editor.documentRef.current.windows) && editor.get().showAspectRatioId === undefined

export function chooseFormatOfScript(editor: CanvasEditor, scriptWindowId: string, aspectRatioId: VideoAspectRatioId): void {
  const { documentRef, get } = editor
  const changed = chooseStoryboardFormat(documentRef.current, scriptWindowId, aspectRatioId, get().showAspectRatioId)
  editor.saveDocument(changed, recordedCanvasHistoryCommit('media.aspect-ratio', { screen: scriptWindowId }))
}
