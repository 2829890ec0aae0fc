import { dirname, join } from 'node:path'
import { isSha256, readJsonFile, writeJsonFile } from '../database-safety'
import { assetRootIn } from './earlier-folders'

/** Names the one older database that was imported, merged or found to be contained. */
export interface LegacyImportMarker {
  schemaVersion: 1
  sourceDatabasePath: string
  sourceAssetRoot: string
  sourceSnapshotSha256: string
  /** All its rows were found again, and it is never looked at from now on. */
  retained?: unknown
}

export const importMarkerPath = (userDataDir: string) => join(userDataDir, 'legacy-store-import.json')

export function readImportMarker(userDataDir: string): LegacyImportMarker | undefined {
  const marker = readJsonFile(importMarkerPath(userDataDir)) ?? {}
  const { schemaVersion, sourceDatabasePath, sourceAssetRoot, sourceSnapshotSha256 } = marker
  if (schemaVersion !== 1 || typeof sourceDatabasePath !== 'string' || typeof sourceAssetRoot !== 'string') return undefined
  return isSha256(sourceSnapshotSha256)
    ? { ...marker, schemaVersion, sourceDatabasePath, sourceAssetRoot, sourceSnapshotSha256 }
    : undefined
}

export function writeImportMarker(userDataDir: string, sourceDatabasePath: string, sourceSnapshotSha256: string): void {
  const sourceAssetRoot = assetRootIn(dirname(sourceDatabasePath))
  const marker: LegacyImportMarker = { schemaVersion: 1, sourceDatabasePath, sourceAssetRoot, sourceSnapshotSha256 }
  writeJsonFile(importMarkerPath(userDataDir), marker)
}
