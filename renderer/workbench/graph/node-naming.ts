import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { findDuplicateWindowTitle } from '#schema/canvas/node-titles'
import { trimEntityName } from '#schema/entity-names'
import { appToast } from '../../foundation/toasts'
import type { CanvasEditor } from '../editor/canvas-editor'
import { renameInPrompts } from './mentioned-names'

/** Nodes of world assets are called like the asset, and named where the asset is. */
export interface NodeNaming {
  /** Whether the node may be called that. */
  validateWindowName: (windowId: string, name: string) => boolean
  warnDuplicateWindowName: () => void
  /** Warns and keeps the old name when another node of the type has the new one. */
  renameWindow: (windowId: string, name: string) => void
}

export function createNodeNaming(editor: CanvasEditor): NodeNaming {
  const findNameable = (windowId: string) =>
    editor.documentRef.current.windows.find(({ id, type }) => id === windowId && type !== 'world-asset')

  function isFree(windowId: string, type: string, name: string): boolean {
    return !findDuplicateWindowTitle(editor.documentRef.current.windows, type, name, windowId)
  }

  function warnDuplicateWindowName() {
    appToast.warning(editor.get().t('common.validation.duplicateName'))
  }

  return {
    warnDuplicateWindowName,
    validateWindowName(windowId, text) {
      const window = findNameable(windowId)
      const name = trimEntityName(text)
      return window !== undefined && name !== '' && isFree(windowId, window.type, name)
    },
    renameWindow(windowId, text) {
      const window = findNameable(windowId)
      const title = trimEntityName(text)
      if (!window || title === '' || title === window.title) return
      if (!isFree(windowId, window.type, title)) {
        warnDuplicateWindowName()
        return
      }
      const rename = recordedCanvasHistoryCommit('node.rename')
      const document = editor.documentRef.current
      const renamed = { ...window, title, updatedAt: new Date().toISOString() }
      const windows = document.windows.map((known) => (known === window ? renamed : known))
      editor.saveDocument({ ...document, windows: renameInPrompts(editor, windows, windowId) }, rename)
    },
  }
}
