/*
 * Opens a menu where a drawn connection is released, and makes the chosen node already connected.
 * The release reads the draft from the editor and copies its anchor, direction and place into a
 * menu record, from which the node is later placed and connected. The draft stays alive while the
 * menu is open, and the menu goes as soon as the draft does. World assets take another way,
 * through their own choice.
 */
import { type PointerEvent, useState } from 'react'
import { type ConnectionDirection, getConnectionMenuNodeTypes } from '#interface-rules/canvas/connection-rules'
import { isOneOf } from '#schema/record-reading'
import type { ModuleDefinition } from '../node-types/module-definition'
import { CanvasContextMenu, type CanvasContextMenuRecord } from '../add-node/canvas-context-menu'
import type { CanvasEditor } from '../editor/canvas-editor'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { type EditorState, isConnecting } from '../editor/editor-state'
import { toDisplayedWorld } from '../viewport/displayed-viewport'
import { worldAssetChoiceActions } from '../node-actions/world-asset-choice'

/**
 * Copied from the draft on opening, so making the node doesn't have to read the draft again.
 */
interface ConnectionMenuRecord extends CanvasContextMenuRecord {
  direction: ConnectionDirection
  anchorWindowId: string
}

/** Where a connection is released on empty canvas, a menu offers the nodes that it could lead to. */
export function useConnectionMenu() {
  const editor = useCanvasEditor()
  const [menu, setMenu] = useState<ConnectionMenuRecord | null>(null)
  const isActive = useEditorState(isConnecting)
  // Closes the menu when the gesture ended elsewhere. Setting state during rendering is allowed
  // here because the condition is false on the next pass, which ends the loop.
  if (menu && !isActive) setMenu(null)

  function releaseConnection(event: PointerEvent<HTMLDivElement>) {
    if (!isConnecting(editor.get())) return
    const opened = openMenu(editor, event)
    // With nothing to offer, the release gives the connection up.
    if (!opened) {
      editor.cancelConnectionGesture()
      return
    }
    // Only a release that opens the menu is kept from the handlers further out; the others pass
    // on.
    event.preventDefault()
    event.stopPropagation()
    setMenu(opened)
  }

  return { releaseConnection, connectionMenu: menu && <ConnectionMenu menu={menu} onClose={() => setMenu(null)} /> }
}

function ConnectionMenu({ menu, onClose }: { menu: ConnectionMenuRecord; onClose: () => void }) {
  const editor = useCanvasEditor()
  const modules = useEditorState((state) => listModules(state, menu))
  return (
    <CanvasContextMenu
      menu={menu}
      modules={modules}
      showActions={false}
      onCreateModule={(definition) => createNodeAt(editor, definition, menu)}
      onUpload={() => {}}
      onPaste={() => {}}
      onDismiss={editor.cancelConnectionGesture}
      onClose={onClose}
    />
  )
}

/** Nothing when there is nothing to offer. */
function openMenu(editor: CanvasEditor, { clientX, clientY }: PointerEvent): ConnectionMenuRecord | undefined {
  const state = editor.get()
  const direction = state.connectingFromWindowId ? 'outgoing' : 'incoming'
  // A connection begun at a group sets neither field, so it gets no menu, and releasing it on
  // empty canvas cancels it.
  const anchorWindowId = state.connectingFromWindowId ?? state.connectingToWindowId
  if (!anchorWindowId || listModules(state, { direction, anchorWindowId }).length === 0) return undefined
  const { x: worldX, y: worldY } = toDisplayedWorld(editor, clientX, clientY)
  // The screen point is kept beside the world point, which later places the node.
  return { direction, anchorWindowId, screenX: clientX, screenY: clientY, worldX, worldY }
}

/** Assets are chosen in the dialog of the project's world. */
function listModules(
  { document, moduleDefinitions, project }: EditorState,
  { direction, anchorWindowId }: Pick<ConnectionMenuRecord, 'direction' | 'anchorWindowId'>,
): ModuleDefinition[] {
  const anchor = document.windows.find(({ id }) => id === anchorWindowId)
  // An anchor that is no longer in the document gives no types, and so an empty list.
  const types = anchor ? getConnectionMenuNodeTypes(anchor.type, direction) : []
  const hasWorld = project.activeWorldId !== null
  return moduleDefinitions.filter(({ type }) => (type !== 'world-asset' || hasWorld) && isOneOf(types, type))
}

/** Its port comes to lie at the pointer. False when nothing came of it. */
function createNodeAt(editor: CanvasEditor, definition: ModuleDefinition, menu: ConnectionMenuRecord): boolean {
  if (definition.type === 'world-asset') {
    // No node exists yet at this point: the choice is handed the anchor and the gesture ends. True
    // only says that the click was dealt with.
    worldAssetChoiceActions(editor).chooseInputs(menu.anchorWindowId)
    editor.cancelConnectionGesture()
    return true
  }
  const { width, height } = definition.defaultSize
  // With a node of 200 by 100 and the pointer at 500, 300, an outgoing connection puts it at 500,
  // 250, its left edge at the pointer. An incoming one puts it at 300, 250, with its right edge
  // there.
  const position = { x: menu.worldX - (menu.direction === 'incoming' ? width : 0), y: menu.worldY - height / 2 }
  // Success also clears the draft, which closes the menu; on failure the draft stays.
  const id = editor.createConnectedWindowFromGesture(definition, position, menu)
  if (id) editor.showNewNode(id)
  return id !== undefined
}
