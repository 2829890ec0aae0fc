import type { JsonRecord } from '../record-reading'
import { createId } from './create-id'

/**
 * The canvas of a project: the one record that the editor, outside agents and the workspace folder all write. Positions
 * and sizes are world units. These are types, not interfaces, so that they pass as JSON records.
 */
export type CanvasDocument = {
  id: string
  /** The project's name. */
  title: string
  mode: CanvasMode
  viewport: CanvasViewport
  windows: CanvasWindow[]
  connections: CanvasConnection[]
  groups: CanvasGroup[]
  /** The last committed change. */
  updatedAt: string
}

export type CanvasMode = 'solo' | 'collaboration'

/** The world point (x, y) shows at (x × zoom + viewport.x, y × zoom + viewport.y) pixels from the surface's top-left corner. */
export type CanvasViewport = { x: number; y: number; zoom: number }

/** A node. */
export type CanvasWindow = {
  id: string
  /** One of the node types; nodes of types that this version doesn't know are kept as they are. */
  type: string
  title: string
  x: number
  y: number
  width: number
  height: number
  zIndex: number
  /** What the node holds; its shape belongs to the node type. */
  data: JsonRecord
  createdBy?: string
  createdAt?: string
  updatedAt: string
}

export const CANVAS_NODE_TYPES = [
  'text-editor',
  'script',
  'image-generation',
  'video-generation',
  'audio',
  'world-asset',
  'composition',
  'director-stage',
] as const
export type CanvasNodeType = (typeof CANVAS_NODE_TYPES)[number]

export type CanvasConnection = {
  id: string
  fromWindowId: string
  toWindowId: string
  createdAt: string
  /** The target was made from the source. */
  relation?: 'derivation'
  /** The feature that made a derivation. */
  owner?: CanvasConnectionOwner
  /** Only the owning feature removes it, or the user always may. Without one the connection rules decide. */
  disconnectPolicy?: 'owner-action' | 'user'
}

export type CanvasConnectionOwner = 'image-editor' | 'video-frame-inspector' | 'media-upscale' | 'director-stage'

export const CANVAS_GROUP_COLORS = ['gray', 'green', 'yellow', 'red', 'blue', 'purple'] as const
export type CanvasGroupColor = (typeof CANVAS_GROUP_COLORS)[number]

/** A titled frame around nodes. */
export type CanvasGroup = {
  id: string
  title: string
  windowIds: string[]
  /** Gray draws no tint. */
  backgroundColor: CanvasGroupColor
  x: number
  y: number
  width: number
  height: number
  createdAt: string
  updatedAt: string
}

export function createEmptyDocument(mode: CanvasMode): CanvasDocument {
  return {
    id: createId('canvas'),
    title: '',
    mode,
    viewport: { x: 0, y: 0, zoom: 1 },
    windows: [],
    connections: [],
    groups: [],
    updatedAt: new Date().toISOString(),
  }
}
