import { lazy } from 'react'
import type { InterfaceParts } from './library/interface-parts'

/** The views, dialogs and widgets of this build that the shell has a place for. Big ones come in with `lazy`. */
export const parts: InterfaceParts = {
  Project: lazy(async () => ({ default: (await import('./project-page/canvas-workbench')).CanvasWorkbench })),
  saveOpenCanvases: async () => (await import('./canvas-document')).prepareRendererForDesktopUpdate(),
}
