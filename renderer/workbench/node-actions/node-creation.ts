import type { MouseEvent } from 'react'
import type { CanvasPoint } from '#canvas/canvas-point'
import { centerSize } from '#schema/canvas/canvas-bounds'
import type { CanvasConnection, CanvasConnectionOwner, CanvasWindow } from '#schema/canvas/canvas-document'
import { type RecordedCanvasCommitKind, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createUserCanvasConnection } from '#interface-rules/canvas/connection-rules'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import type { CanvasEditor } from '../editor/canvas-editor'
import { selectOnlyWindow } from '../editor/editor-state'
import type { ModuleDefinition, NodeRequest } from '../node-types/module-definition'
import { createDefaultNodeTitle, createNode, findAvailableDerivedModulePosition, settlePlace, type WantedPlace } from './new-node'
import { worldAccessSlot } from '../features/workbench-slots'
import { getRoomForNode, NODE_BOTTOM_PANEL_HEIGHT } from '../viewport/focus-viewport'
import { shouldShowNodeBottomPanel } from '../viewport/should-show-node-bottom-panel'
import { getFolderNodePosition } from './folder-node-position'

export interface NodeCreation {
  /** In world units. A free place while the canvas isn't on the screen. */
  getCanvasCenter: () => CanvasPoint
  /** Moves there only when the node, or the panel that it opens, isn't wholly in view. */
  showNewNode: (windowId: string) => void
  /** Opens the canvas's menu, unless a node was clicked. */
  handleContextMenu: (event: MouseEvent) => void

  /** Where the canvas's menu is open, else in the middle. False when nothing came of it, so that a menu stays open. */
  createModuleFromMenu: (definition: ModuleDefinition, position?: CanvasPoint) => boolean
  createModuleByType: (type: string) => void
  /** A node with exactly this data, in the middle of the canvas unless a place is given. */
  createModuleWithData: (type: string, data: JsonRecord, position?: WantedPlace, title?: string) => string | undefined
  /** A node beside the one that asks for it. What `patchSource` answers is written into the asking node. */
  createModuleFromRequest: (source: CanvasWindow, request: NodeRequest, patchSource?: SourcePatch) => string | undefined
  /** A node made from another one, and connected to it for good. */
  createConnectedModuleFromRequest: (source: CanvasWindow, request: NodeRequest) => string | undefined
}

export type SourcePatch = (newWindowId: string, sourceData: JsonRecord) => JsonRecord

export function createNodeCreation(editor: CanvasEditor): NodeCreation {
  const { get, set, documentRef, containerRef } = editor

  function getCanvasCenter(): CanvasPoint {
    const box = containerRef.current?.getBoundingClientRect()
    return box ? editor.screenToWorld(box.left + box.width / 2, box.top + box.height / 2) : getFolderNodePosition(editor)
  }

  function addNode(
    kind: RecordedCanvasCommitKind,
    definition: ModuleDefinition,
    position: WantedPlace,
    options: { data?: JsonRecord; title?: string | undefined } = {},
  ): string | undefined {
    const document = documentRef.current
    const title = options.title || createDefaultNodeTitle(definition, document.windows)
    const shaped = normalizeWorkbenchWindow(createNode(definition, position, document.windows, { ...options, title }))
    // A node that takes the shape of its media keeps its middle, but belongs where the user wants it.
    const node = { ...shaped, ...settlePlace(position, shaped, document) }
    const next = { ...document, windows: [...document.windows, node] }
    if (!editor.saveDocument(next, recordedCanvasHistoryCommit(kind))) return undefined
    const id = selectNew(node)
    if (position.stepsAside) showNewNode(id)
    return id
  }

  /** Texts are there to be written in. */
  function selectNew({ id, type }: CanvasWindow): string {
    set({ ...selectOnlyWindow(id), editingTextWindowId: type === 'text-editor' ? id : null })
    return id
  }

  /** At the wanted place or free beside it. World assets are chosen in a dialog of their own. */
  function addOrChoose(definition: ModuleDefinition, wanted: CanvasPoint): boolean {
    if (definition.type === 'world-asset') {
      set({ contextMenu: null })
      worldAccessSlot.of(editor)?.openWorldAssets()
      return true
    }
    return addNode('node.add', definition, { ...wanted, stepsAside: true }) !== undefined
  }

  function showNewNode(windowId: string) {
    const node = documentRef.current.windows.find(({ id }) => id === windowId)
    if (node && !isWholeInView(node)) editor.focusWindow(windowId, documentRef.current.viewport.zoom)
  }

  /** Where a new node has the header above it, and its panel below. */
  function readRoom(node: CanvasWindow) {
    const box = containerRef.current?.getBoundingClientRect()
    if (!box) return undefined
    const hasPanel = shouldShowNodeBottomPanel(node)
    const room = getRoomForNode(box.height, hasPanel ? NODE_BOTTOM_PANEL_HEIGHT : 0)
    const topLeft = editor.screenToWorld(box.left, box.top + room.middle - room.height / 2)
    const bottomRight = editor.screenToWorld(box.left + box.width, box.top + room.middle + room.height / 2)
    return { topLeft, bottomRight, middle: { x: (topLeft.x + bottomRight.x) / 2, y: (topLeft.y + bottomRight.y) / 2 } }
  }

  function isWholeInView(node: CanvasWindow): boolean {
    const room = readRoom(node)
    if (!room) return true
    const { topLeft, bottomRight } = room
    const { x, y, width, height } = node
    return x >= topLeft.x && y >= topLeft.y && x + width <= bottomRight.x && y + height <= bottomRight.y
  }

  function addInMiddle(definition: ModuleDefinition): boolean {
    const node = normalizeWorkbenchWindow(createNode(definition, { x: 0, y: 0 }, documentRef.current.windows))
    const { width, height } = node
    const middle = readRoom(node)?.middle
    return addOrChoose(definition, middle ? { x: middle.x - width / 2, y: middle.y - height / 2 } : getCanvasCenter())
  }

  function deriveNode(source: CanvasWindow, { type, title, data, position }: NodeRequest): CanvasWindow | undefined {
    const definition = get().moduleDefinitionMap.get(type)
    const { windows, groups } = documentRef.current
    if (!definition) return undefined
    const node = normalizeWorkbenchWindow(createNode(definition, source, windows, { data, title }))
    if (position) return { ...node, ...position }
    // A picture that is still to come grows around its middle, mostly to the size of the one that it is made from.
    const isAlike = node.type === source.type
    const size = { width: Math.max(node.width, isAlike ? source.width : 0), height: Math.max(node.height, isAlike ? source.height : 0) }
    return { ...node, ...centerSize({ ...findAvailableDerivedModulePosition(source, size, [...windows, ...groups]), ...size }, node) }
  }

  return {
    getCanvasCenter,
    showNewNode,
    handleContextMenu(event) {
      if (event.target instanceof Element && event.target.closest('[data-canvas-window]')) {
        set({ contextMenu: null })
        return
      }
      event.preventDefault()
      const { x, y } = editor.screenToWorld(event.clientX, event.clientY)
      set({ contextMenu: { screenX: event.clientX, screenY: event.clientY, worldX: x, worldY: y } })
    },

    createModuleFromMenu(definition, position) {
      const menu = get().contextMenu
      const place = position ?? (menu && { x: menu.worldX, y: menu.worldY })
      return place ? addOrChoose(definition, place) : addInMiddle(definition)
    },
    createModuleByType(type) {
      const definition = get().moduleDefinitionMap.get(type)
      if (definition && addInMiddle(definition)) set({ contextMenu: null })
    },
    createModuleWithData(type, data, position = getCanvasCenter(), title) {
      const definition = get().moduleDefinitionMap.get(type)
      return definition && addNode('node.import', definition, position, { data, title })
    },

    createModuleFromRequest(source, request, patchSource) {
      const node = deriveNode(source, request)
      if (!node) return undefined
      const document = documentRef.current
      const patched = document.windows.map((window) =>
        patchSource && window.id === source.id
          ? { ...window, data: { ...window.data, ...patchSource(node.id, window.data) }, updatedAt: new Date().toISOString() }
          : window,
      )
      const next = { ...document, windows: [...patched, node] }
      return editor.saveDocument(next, recordedCanvasHistoryCommit('node.add-derived')) ? selectNew(node) : undefined
    },
    createConnectedModuleFromRequest(source, request) {
      const node = deriveNode(source, request)
      if (!node) return undefined
      const connection: CanvasConnection = {
        ...createUserCanvasConnection(source.id, node.id),
        relation: 'derivation',
        owner: getDerivationOwner(request.data),
        disconnectPolicy: 'owner-action',
      }
      const document = documentRef.current
      const next = { ...document, windows: [...document.windows, node], connections: [...document.connections, connection] }
      if (!editor.saveDocument(next, recordedCanvasHistoryCommit('node.add-derived-copy'))) return undefined
      set({ ...selectOnlyWindow(node.id), editingTextWindowId: null })
      return node.id
    },
  }
}

/** The feature that made a copy, which its data tell. */
function getDerivationOwner(data: JsonRecord | undefined): CanvasConnectionOwner {
  const { source } = toRecord(data?.generationSource)
  if (source === 'canvas_video_frame') return 'video-frame-inspector'
  return source === 'canvas_media_upscale' ? 'media-upscale' : 'image-editor'
}
