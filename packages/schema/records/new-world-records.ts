import type { JsonRecord } from '../record-reading'
import type { CharacterRecord, SceneRecord, WorldAssetKind } from './world'

type Named<Asset extends { name: string }, Field extends keyof Asset> = Pick<Asset, 'name'> & { [Key in Field]?: Asset[Key] | null }

interface Derived {
  /** For an asset that each computer makes by itself out of the same file: they give it one id. */
  derivedFrom?: readonly string[]
}

export type NewCharacter = Derived & Named<CharacterRecord, 'gender' | 'dna' | 'primarySheetBlobHash' | 'voiceProfile' | 'status'>
export type NewSceneOrProp = Derived & Named<SceneRecord, 'description' | 'metadata' | 'status'>

/** Of a patch, what is absent stays as it is. */
export interface WorldPatch {
  name?: string
  lore?: JsonRecord | null
  style?: JsonRecord | null
  status?: string | null
}

export interface WorldAssetSelection {
  kind: WorldAssetKind
  entityId: string
}

export function dedupeWorldAssetSelections(selections: readonly WorldAssetSelection[]): WorldAssetSelection[] {
  return [...new Map(selections.map(({ kind, entityId }) => [`${kind}:${entityId}`, { kind, entityId }])).values()]
}
