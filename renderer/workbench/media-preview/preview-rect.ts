/** In pixels of the window. */
export interface ScreenRect {
  left: number
  top: number
  width: number
  height: number
}

/** Where the content of a node is on the screen; undefined when the node isn't on the page. */
export function readCanvasNodeMediaPreviewRect(windowId: string): ScreenRect | undefined {
  const node = document.querySelector(`[data-canvas-window][data-node-id="${CSS.escape(windowId)}"]`)
  const content = node?.querySelector('[data-window-content]') ?? node
  if (!content) return undefined
  const { left, top, width, height } = content.getBoundingClientRect()
  return { left, top, width, height }
}
