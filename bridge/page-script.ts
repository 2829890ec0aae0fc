import type { VersionedCanvasDocument } from '#schema/records/canvas-document'
import { event, request } from './method'

/** What the page script and the main process say to each other. The interface never sees these methods. */
export const pageScript = {
  /** The path of the file that the page script keeps under this number. */
  readFilePath: request<(fileNumber: number) => Promise<string>>(),
  /**
   * Answers a canvas without the nodes that have come before it, as pieces that repeat the id: a large one as a single message
   * would keep both sides from everything else for seconds.
   */
  readCanvas: request<(projectId: string, id: string) => Promise<VersionedCanvasDocument | null>>(),
  onCanvasPiece: event<{ id: string; nodes: unknown[] }>(),
  /** Asks the page to save its work, under an id that the answer repeats. */
  onInstallPreparation: event<string>(),
  /** An error text says why the page could not save. */
  answerInstallPreparation: request<(requestId: string, error?: string) => Promise<void>>(),
}

/** Name of the page's global function that hands the main process the file object with a number. */
export const FILE_LOOKUP = 'tovanFileByNumber'

export interface PageScriptSettings {
  /** Address of the interface's page. Any other document stays without the bridge. */
  pageAddress: string
  socketUrl: string
  /** Tells the main process which window asks. Nothing but the page script of that window knows it. */
  key: string
}
