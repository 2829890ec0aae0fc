import type { ReferencePolicy } from '../reference-policy'
import type { ShotGenerationContract } from './shot-generation-contract'
import type { JsonRecord } from '../../record-reading'

/** A production inside a project; it references one reusable world. */
export interface ShowRecord {
  id: string
  projectId: string
  worldId: string | null
  title: string
  synopsis: string | null
  format: JsonRecord
  status: string
  revision: number
  createdAt: string
  updatedAt: string
}

export interface ShowInput {
  projectId: string
  worldId: string
  title: string
  synopsis?: string | null
  format?: JsonRecord | null
  status?: string | null
}

/** What is absent stays; a synopsis given as null is cleared. */
export type ShowPatch = Partial<Omit<ShowInput, 'projectId' | 'worldId'>>

export interface EpisodeRecord {
  id: string
  projectId: string
  showId: string | null
  /** The canvas script node that the episode was derived from. */
  sourceScriptWindowId: string | null
  index: number
  title: string
  sourceRefs: JsonRecord[]
  targetDurationSeconds: number | null
  status: string
  createdAt: string
  updatedAt: string
}

export interface EpisodeInput {
  projectId: string
  showId?: string | null
  sourceScriptWindowId?: string | null
  index?: number | null
  title?: string | null
  sourceRefs?: JsonRecord[] | null
  targetDurationSeconds?: number | null
  status?: string | null
}

/** What is absent or null stays, but a target duration given as null is cleared. */
export type EpisodePatch = Omit<EpisodeInput, 'projectId' | 'sourceScriptWindowId'>

export interface EpisodeWithShots {
  episode: EpisodeRecord
  shots: ShotRecord[]
}

/** The canonical production shot. It never points back to a canvas node. */
export interface ShotRecord {
  id: string
  episodeId: string
  sceneId: string | null
  index: number
  /** The final video prompt. */
  prompt: string
  dialogue: string | null
  camera: JsonRecord
  emotion: string | null
  durationSeconds: number | null
  generationContract: ShotGenerationContract | null
  referencePolicy: JsonRecord
  status: string
  revision: number
  createdAt: string
  updatedAt: string
}

export interface ShotInput {
  sceneId?: string | null
  index: number
  prompt: string
  dialogue?: string | null
  camera?: JsonRecord
  emotion?: string | null
  durationSeconds?: number | null
  generationContract?: ShotGenerationContract | null
  referencePolicy?: ReferencePolicy | JsonRecord
  status?: string
  revision?: number
}

export type ShotPatch = Partial<Omit<ShotInput, 'revision'>>

/** A shot of a script node, with its id inside that script. */
export interface ScriptShotInput extends ShotInput {
  sourceScriptShotId: string
}

export interface EpisodeShotReconciliationInput {
  episodeId: string
  sourceScriptWindowId: string
  shots: ScriptShotInput[]
}

export interface EpisodeShotReconciliation {
  /** The production shot of every script shot that isn't suppressed, in the script's order. */
  items: { sourceScriptShotId: string; shot: ShotRecord }[]
  createdShotIds: string[]
  updatedShotIds: string[]
  archivedShotIds: string[]
  /** Script shots whose production shot the user deleted. */
  suppressedSourceScriptShotIds: string[]
}
