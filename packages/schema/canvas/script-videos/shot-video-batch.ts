import type { CanvasDocument } from '../canvas-document'
import type { CanvasNode } from '../node-data'
import type { GenerationMode } from '../../generation/media-requests'
import type { VideoGenerationParameters } from '../../generation/video-parameters'
import type { GeneratedScript } from '../../production/generated-script'
import type { ShotRecord } from '../../production/shots/shot'
import type { VideoAspectRatioId } from '../../production/shots/shot-generation-contract'
import type { WorldBundle } from '../../records/world'
import type { WrittenLanguage } from '../../text-language'

export interface ScriptVideoOptions {
  /** Queues the videos that are missing, failed or out of date. Otherwise their nodes are only made or refreshed. */
  autoGenerate?: boolean
  aspectRatioId?: VideoAspectRatioId
  /** Every shot that is ready when absent. */
  sourceShotIds?: readonly string[]
  /** The only ones that are generated, of the above. Every one when absent. */
  queuedShotIds?: readonly string[]
  /** The shot whose node is selected afterwards. */
  focusShotId?: string
  /** The shots whose videos are also queued when they are up to date: the user has chosen these themselves. */
  remadeShotIds?: readonly string[]
  /** Own-key models by shot id, which go before every other choice. */
  videoModelOverrides?: Readonly<Record<string, string>>
  ensureComposition?: boolean
  /** A new film gets the format that its clips turn out to have. */
  filmFollowsClips?: boolean
  generationSettings?: VideoGenerationParameters
  /** The settings were only proposed: a video that is finished and up to date keeps its own, and isn't made again for them. */
  keepsFinishedVideos?: boolean
  /** What the user has confirmed. When it is given, the cloud makes no shot that it doesn't name. */
  expectedCreditsByShotId?: Readonly<Record<string, number>>
}

export type ProductionShot = Omit<
  ShotRecord,
  'episodeId' | 'sceneId' | 'status' | 'revision' | 'createdAt' | 'updatedAt' | 'referencePolicy'
> & {
  referencePolicy: unknown
}

/** Everything that the video nodes of a script's shots are made from. */
export interface ShotVideoBatch {
  document: CanvasDocument
  scriptWindow: CanvasNode<'script'>
  script: GeneratedScript
  /** By script shot id. Only these shots are worked on. */
  productionShots: ReadonlyMap<string, ProductionShot>
  options: ScriptVideoOptions
  worldId: string | null
  world: WorldBundle | null
  defaultMode: GenerationMode
  /** The model of the provider that serves the user's own videos. */
  routedVideoModel?: string | undefined
  /** Of the titles that nodes get. */
  language: WrittenLanguage
  /** ISO-8601. */
  now: string
}
