import { existsSync } from 'node:fs'
import type { Database } from 'better-sqlite3'

export interface ExistingAssetFile {
  blobHash: string
  filePath: string
}

const HASHES_PER_STATEMENT = 500

/** For each blob that has a copy on disk, the newest. A newer one whose file is gone never hides an older one. */
export function findExistingAssetFiles(db: Database, blobHashes: readonly string[]): Map<string, ExistingAssetFile> {
  const found = new Map<string, ExistingAssetFile>()
  const distinct = [...new Set(blobHashes)]
  const copies = db.prepare<[string], ExistingAssetFile>(
    `SELECT blob_hash AS blobHash, file_path AS filePath FROM asset_files
     WHERE availability = 'available' AND blob_hash IN (SELECT value FROM json_each(?))
     ORDER BY updated_at DESC, rowid DESC`,
  )
  for (let start = 0; start < distinct.length; start += HASHES_PER_STATEMENT) {
    for (const copy of copies.all(JSON.stringify(distinct.slice(start, start + HASHES_PER_STATEMENT)))) {
      if (!found.has(copy.blobHash) && existsSync(copy.filePath)) found.set(copy.blobHash, copy)
    }
  }
  return found
}
