import type { CanvasEditor } from '../editor/canvas-editor'
import { NO_CONNECTION_DRAFT, NOTHING_SELECTED } from '../editor/editor-state'
import { ARROWS, focusNode, goToNeighbour, stepSelection } from './node-steps'

export interface KeyPress {
  /** In lower case. */
  key: string
  /** Ctrl or ⌘; both do on every system. */
  mod: boolean
  shift: boolean
}

interface CanvasShortcut {
  matches: (press: KeyPress) => boolean
  /** Also answers while the project is shown as a folder. */
  everywhere?: boolean
  /** Goes on while the key is held. */
  repeats?: boolean
  /** False leaves the key to others. */
  act: (editor: CanvasEditor, press: KeyPress) => unknown
}

const ZOOM_STEP = 1.18

/** The first that matches acts. */
const SHORTCUTS: readonly CanvasShortcut[] = [
  {
    matches: ({ key, mod }) => mod && key === 'z',
    everywhere: true,
    repeats: true,
    act: (editor, { shift }) => (shift ? editor.redo() : editor.undo()),
  },
  { matches: ({ key, mod }) => mod && key === 'y', everywhere: true, repeats: true, act: (editor) => editor.redo() },
  {
    matches: ({ key }) => key === 'escape',
    everywhere: true,
    act: ({ set }) =>
      set({
        ...{ ...NOTHING_SELECTED, ...NO_CONNECTION_DRAFT, editingTextWindowId: null },
        ...{ shortcutsOpen: false, modulePickerOpen: false, contextMenu: null },
      }),
  },
  // The browser would mark all texts of the window.
  { matches: ({ key, mod }) => mod && key === 'a', everywhere: true, act: () => true },
  { matches: ({ key, mod }) => mod && key === '/', act: toggleShortcutPanel },
  { matches: ({ key }) => key === 'delete' || key === 'backspace', act: deleteSelection },
  { matches: ({ key, mod }) => mod && key === 'c', act: copySelection },
  // "=" is the plus key without Shift; some keyboards have a plus of its own.
  { matches: ({ key, mod }) => mod && (key === '=' || key === '+'), repeats: true, act: (editor) => zoomBy(editor, ZOOM_STEP) },
  { matches: ({ key, mod }) => mod && key === '-', repeats: true, act: (editor) => zoomBy(editor, 1 / ZOOM_STEP) },
  { matches: ({ key, mod }) => mod && key === '0', act: (editor) => editor.fitCanvasToContent() },
  { matches: ({ key, mod }) => mod && key === 'l', act: connectSelection },
  { matches: ({ key, mod, shift }) => mod && !shift && key === 'g', act: toggleGroup },
  {
    matches: ({ key }) => key in ARROWS,
    repeats: true,
    act: (editor, { key, mod, shift }) => (mod ? goToNeighbour : stepSelection)(editor, ARROWS[key]!, shift),
  },
  { matches: ({ key, shift }) => key === 'contextmenu' || (shift && key === 'f10'), act: reachNodeMenu },
  { matches: ({ key, mod }) => !mod && key === 'v', act: ({ set }) => set({ canvasToolMode: 'select' }) },
  { matches: ({ key, mod }) => !mod && key === 'h', act: ({ set }) => set({ canvasToolMode: 'pan' }) },
  { matches: ({ key, mod }) => !mod && key === '?', act: toggleShortcutPanel },
]

/** Whether the key was for the canvas, and nobody else should answer it. */
export function runCanvasShortcut(editor: CanvasEditor, press: KeyPress, isRepeated: boolean): boolean {
  const isCanvas = editor.get().projectView === 'canvas'
  const shortcut = SHORTCUTS.find(({ matches, everywhere }) => (isCanvas || everywhere) && matches(press))
  if (!shortcut) return false
  if (isRepeated && !shortcut.repeats) return true
  return shortcut.act(editor, press) !== false
}

function toggleShortcutPanel({ set }: CanvasEditor) {
  set(({ shortcutsOpen }) => ({ shortcutsOpen: !shortcutsOpen }))
}

function deleteSelection(editor: CanvasEditor) {
  const { selectedGroupId, selectedWindowIds, selectedWindowId, selectedConnectionId } = editor.get()
  if (selectedGroupId || selectedWindowIds.length > 0) editor.requestDeleteActiveCollection()
  else if (selectedWindowId) void editor.requestDeleteWindow(selectedWindowId)
  else if (selectedConnectionId) editor.deleteSelectedConnection()
  else return false
  return true
}

/** Marked text is what the user wants to copy. */
function copySelection(editor: CanvasEditor) {
  return window.getSelection()?.isCollapsed !== false && editor.copySelectedWindow()
}

function zoomBy(editor: CanvasEditor, factor: number) {
  editor.setZoom(editor.documentRef.current.viewport.zoom * factor)
}

function connectSelection(editor: CanvasEditor) {
  const { selectedWindowId } = editor.get()
  if (!selectedWindowId) return false
  editor.startConnection(selectedWindowId)
  return true
}

/** The browser then opens the menu of the node that has the focus. */
function reachNodeMenu(editor: CanvasEditor) {
  const { selectedWindowId } = editor.get()
  if (selectedWindowId) focusNode(editor, selectedWindowId)
  return false
}

function toggleGroup(editor: CanvasEditor) {
  const { selectedGroupId, selectedWindowIds } = editor.get()
  if (selectedGroupId) editor.ungroupSelectedGroup()
  else if (selectedWindowIds.length > 1) editor.createGroupFromSelection()
  else return false
  return true
}
