import type { ReactNode } from 'react'
import { CanvasChromeBar } from './canvas-chrome-bar'

/** Holds the buttons of the open project in the top right corner. */
export function ProjectActionChrome({ children }: { children: ReactNode }) {
  return <CanvasChromeBar className="fixed top-4 right-4 z-(--z-canvas-chrome)">{children}</CanvasChromeBar>
}
