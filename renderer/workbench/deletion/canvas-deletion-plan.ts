import type { CanvasConnection, CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'

/** What a deletion takes away, so that it can be told, done and put back. */
export interface CanvasDeletionPlan {
  windowIds: string[]
  deletedWindows: CanvasWindow[]
  deletedConnections: CanvasConnection[]
  /** As they were. */
  affectedGroups: CanvasGroup[]
  /** The scripts among the nodes. */
  productionCount: number
  /** Only when a single script is deleted. */
  productionImpact?: ProductionImpact
}

/** What else belongs to the production of a script. It stays. */
export interface ProductionImpact {
  storyboardCount: number
  assetCount: number
  videoCount: number
  compositionCount: number
  /** Assets that other scripts use, too. */
  sharedAssetCount: number
}
