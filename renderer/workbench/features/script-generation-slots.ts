import type { SignGuideBoardSource } from '#interface-rules/canvas/guide-board-sources'
import { perEditor } from './per-editor'
import { createSlot } from './slot'

/** Writes the script of a node. It asks first when that replaces one. */
export const scriptGenerationSlot = createSlot<(windowId: string) => void>()

/** Whether the script that the node would order now is written, and paid for. */
export const writtenScriptSlot = createSlot<(windowId: string) => Promise<boolean>>()

/** The nodes whose price tells the user that their storyboard is written. */
export const writtenScripts = perEditor(() => new Set<string>())

export interface GuideBoardGeneration {
  /** Queues the board itself. */
  generateCanvasGuideBoard: (boardWindowId: string, shot: { scriptWindowId: string; shotId: string; shotIndex: number }) => void
  signSource: SignGuideBoardSource
}

export const guideBoardGenerationSlot = createSlot<GuideBoardGeneration>()
