import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasBox, CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createUserCanvasConnection } from '#interface-rules/canvas/connection-rules'
import { findFreePosition } from '#schema/canvas/free-position'
import { derivedModuleGap } from '#schema/canvas/layout/layout-gaps'
import type { CanvasEditor } from '../editor/canvas-editor'
import { selectOnlyWindow } from '../editor/editor-state'
import { changeNodeText } from './change-node-text'
import { createDefaultNodeTitle, createNode } from './new-node'

/** A story begins as a text node that feeds a script node. */
export interface StoryScriptActions {
  /** Both, connected, on an empty canvas. */
  createStoryScriptStarter: () => void
  /** Gives the script beside a text node that text, and makes the script when there is none. */
  prepareScriptFromTextWindow: (windowId: string, text: string, options?: PrepareScriptOptions) => string | undefined
  /** Goes to the text that feeds a script, and makes it when there is none. */
  prepareTextForScriptWindow: (windowId: string) => string | undefined
}

export interface PrepareScriptOptions {
  /** False stays with the text. */
  selectScript?: boolean
  editorMode?: 'editing' | 'choice'
}

export function createStoryScriptActions(editor: CanvasEditor): StoryScriptActions {
  const { get, set, documentRef } = editor

  const find = (windowId: string, type: string) =>
    documentRef.current.windows.find((window) => window.id === windowId && window.type === type)

  /** The chapters of a story often lie side by side. */
  function findFree(wanted: CanvasPoint, size: CanvasSize): CanvasPoint {
    const { windows, groups } = documentRef.current
    return findFreePosition(wanted, size, [...windows, ...groups])
  }

  return {
    createStoryScriptStarter() {
      const document = documentRef.current
      const { moduleDefinitionMap } = get()
      const [textType, scriptType] = [moduleDefinitionMap.get('text-editor'), moduleDefinitionMap.get('script')]
      if (document.windows.length > 0 || !textType || !scriptType) return
      const center = editor.getCanvasCenter()
      const rowWidth = textType.defaultSize.width + derivedModuleGap + scriptType.defaultSize.width
      const place = { x: center.x - rowWidth / 2, y: center.y - textType.defaultSize.height / 2 }
      const text = createNode(textType, place, [], { title: createDefaultNodeTitle(textType, []) })
      const script = createNode(scriptType, getStoryScriptTargetPosition(text, scriptType.defaultSize), [text], {
        title: createDefaultNodeTitle(scriptType, []),
      })
      const next = connect({ ...document, windows: [text, script] }, text, script)
      if (!editor.saveDocument(next, recordedCanvasHistoryCommit('node.add-story-script-starter'))) return
      set({ ...selectOnlyWindow(text.id), editingTextWindowId: null, contextMenu: null })
    },

    prepareScriptFromTextWindow(windowId, text, { selectScript = true, editorMode } = {}) {
      const document = documentRef.current
      const source = find(windowId, 'text-editor')
      if (!source) return undefined
      const connected = findConnected(document, 'script', { from: windowId })
      if (selectScript && (connected?.data.status === 'queued' || connected?.data.status === 'processing')) return undefined
      const definition = get().moduleDefinitionMap.get('script')
      if (!connected && !definition) return undefined

      const data = { ...changeNodeText(source.data, text), ...(editorMode && { editorMode }) }
      const written = { ...source, data, updatedAt: new Date().toISOString() }
      let next = { ...document, windows: document.windows.map((window) => (window === source ? written : window)) }
      let script = connected
      if (!script && definition) {
        const position = findFree(getStoryScriptTargetPosition(source, definition.defaultSize), definition.defaultSize)
        script = createNode(definition, position, document.windows, { title: createDefaultNodeTitle(definition, document.windows) })
        next = connect({ ...next, windows: [...next.windows, script] }, source, script)
      }
      if (!script || !editor.saveDocument(next, recordedCanvasHistoryCommit('script.prepare-from-text'))) return undefined
      set(
        selectScript
          ? { ...selectOnlyWindow(script.id), editingTextWindowId: null }
          : { ...selectOnlyWindow(windowId), editingTextWindowId: windowId },
      )
      return script.id
    },

    prepareTextForScriptWindow(windowId) {
      const document = documentRef.current
      const script = find(windowId, 'script')
      if (!script) return undefined
      let text = findConnected(document, 'text-editor', { to: windowId })
      if (!text) {
        const definition = get().moduleDefinitionMap.get('text-editor')
        if (!definition) return undefined
        text = createNode(definition, getStoryTextSourcePosition(script, definition.defaultSize), document.windows, {
          data: { ...definition.createInitialData(), editorMode: 'editing' },
          title: createDefaultNodeTitle(definition, document.windows),
        })
        const next = connect({ ...document, windows: [...document.windows, text] }, text, script)
        if (!editor.saveDocument(next, recordedCanvasHistoryCommit('script.prepare-text-source'))) return undefined
      }
      set({ ...selectOnlyWindow(text.id), editingTextWindowId: text.id })
      return text.id
    },
  }
}

/** To the right of the text, their middles at one height. */
function getStoryScriptTargetPosition(text: CanvasBox, size: CanvasSize): CanvasPoint {
  return { x: text.x + text.width + derivedModuleGap, y: text.y + (text.height - size.height) / 2 }
}

function getStoryTextSourcePosition(script: CanvasBox, size: CanvasSize): CanvasPoint {
  return { x: script.x - derivedModuleGap - size.width, y: script.y + (script.height - size.height) / 2 }
}

function connect(document: CanvasDocument, from: CanvasWindow, to: CanvasWindow): CanvasDocument {
  return { ...document, connections: [...document.connections, createUserCanvasConnection(from.id, to.id)] }
}

/** The first node of that type at the other end of a node's connections. */
export function findConnected({ windows, connections }: CanvasDocument, type: string, { from, to }: { from?: string; to?: string }) {
  const windowsById = new Map(windows.map((window) => [window.id, window]))
  return connections
    .filter((connection) => (from ? connection.fromWindowId === from : connection.toWindowId === to))
    .map((connection) => windowsById.get(from ? connection.toWindowId : connection.fromWindowId))
    .find((window) => window?.type === type)
}
