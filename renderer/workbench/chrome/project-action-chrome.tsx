import type { ReactNode } from 'react'
import { CanvasChromeBar } from './canvas-chrome-bar'

/** Holds the buttons of the open project, at the right of its header. */
export function ProjectActionChrome({ children }: { children: ReactNode }) {
  return <CanvasChromeBar>{children}</CanvasChromeBar>
}
