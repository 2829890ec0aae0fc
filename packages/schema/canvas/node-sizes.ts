import type { CanvasSize } from './canvas-bounds'

// Every writer of nodes uses these sizes: the editor, the workspace folder and outside agents.

export const WORKBENCH_TEXT_NODE_DEFAULT_SIZE: CanvasSize = { width: 320, height: 320 }
export const WORKBENCH_SCRIPT_NODE_DEFAULT_SIZE: CanvasSize = { width: 569, height: 569 }
export const WORKBENCH_AUDIO_NODE_DEFAULT_SIZE: CanvasSize = { width: 320, height: 180 }
/** Director stages. */
export const WORKBENCH_SQUARE_NODE_DEFAULT_SIZE: CanvasSize = { width: 320, height: 320 }
export const worldAssetNodeSize: CanvasSize = { width: 262, height: 262 }

/** Image and video nodes take the shape of their media, but are never smaller than this. */
export const mediaNodeMinSize: CanvasSize = { width: 320, height: 180 }

/** Without media, and for every storyboard guide board. */
export function getDefaultMediaNodeSize(): CanvasSize {
  return { width: 569, height: 320 }
}
