import { existsSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { blobPackagePath } from '#schema/package-file-name'
import { isRecord } from '#schema/record-reading'
import { type BlobFile, blobFilePath, storeBlobFile } from '../blobs/blob-files'
import type { BlobStore } from '../blobs/blob-store'
import type { StoreCore } from '../store-core'
import { ArrivingFiles } from './arriving-files'
import type { PackageBlob } from './package-manifest'
import type { StoredZip } from './stored-zip-reader'
import { createStoredZip, type StoredZipWriter } from './stored-zip-writer'

export interface PackageContents {
  /** Without its list of blobs. */
  manifest: object
  files: readonly (readonly [path: string, value: unknown])[]
  blobHashes: Iterable<string>
}

export interface WrittenBlobs {
  includedBlobCount: number
  /** Named by the content, but without an intact file that the account may read. */
  missingBlobHashes: string[]
}

export interface ImportedBlobs {
  importedBlobCount: number
  /** Listed by the package, which doesn't hold them. */
  missingBlobHashes: string[]
}

type IncludedBlob = [hash: string, packagePath: string]

const BLOBS_AT_A_TIME = 3

/** What packages of all kinds have in common: JSON files, and the blobs that these name. */
export class PackageFiles {
  readonly #core: StoreCore
  readonly #blobs: BlobStore
  readonly #arriving: ArrivingFiles

  constructor(core: StoreCore, blobs: BlobStore) {
    this.#core = core
    this.#blobs = blobs
    this.#arriving = new ArrivingFiles(core)
  }

  /** What an import has left behind that the end of the program cut off. */
  removeUnfinishedImports(): Promise<void> {
    return this.#arriving.removeLeftOver()
  }

  async write(filePath: string, { manifest, files, blobHashes }: PackageContents): Promise<WrittenBlobs> {
    const blobs = this.#listBlobs([...new Set(blobHashes)])
    await createStoredZip(filePath, async (zip) => {
      // It comes first, and tells which of the blobs could be written after it.
      const writeManifest = zip.reserveJson('manifest.json', { ...manifest, blobs })
      for (const [path, value] of files) await zip.addJson(path, value)
      for (const blob of blobs) blob.included = await this.#addBlob(zip, blob)
      await writeManifest({ ...manifest, blobs })
    })
    const missing = blobs.filter(({ included }) => !included)
    return { includedBlobCount: blobs.length - missing.length, missingBlobHashes: missing.map(({ hash }) => hash) }
  }

  /**
   * Stores the blobs that a package brings, and then in one write what `store` makes of its records. Whatever fails, the store
   * is as it was before. `register` is for `store` to call: it makes the blobs readable in the workspace that owns the content.
   * `onProgress` is told the share of the blobs that are stored, from 0 to 1.
   */
  import<Result>(
    zip: StoredZip,
    blobs: readonly PackageBlob[],
    store: (register: (workspaceId: string) => void) => Result,
    onProgress?: (share: number) => void,
  ): Promise<Result & ImportedBlobs> {
    return this.#core.writeInSteps(async () => {
      const waiting = listIncludedBlobs(zip, blobs)
      const paths = waiting.map(([hash]) => blobFilePath(this.#core.assetRoot, hash, ''))
      try {
        return await this.#arriving.during(paths, async () => {
          const arrived = await this.#storeBlobs(zip, waiting, onProgress)
          const result = this.#core.write(() => {
            const stored = store((workspaceId) => this.#register(blobs, arrived, workspaceId))
            // The content's own records tell better how a blob was made.
            for (const { hash } of blobs) {
              this.#core.repositories.worlds.ensureAssetBlob({ blobHash: hash, generationSource: { source: 'world_package' } })
            }
            return stored
          })
          const missing = blobs.filter(({ hash }) => !arrived.has(hash))
          return { ...result, importedBlobCount: arrived.size, missingBlobHashes: [...new Set(missing.map(({ hash }) => hash))] }
        })
      } catch (error) {
        throw isConstraintError(error)
          ? new Error('Invalid package: its records contradict each other or use the ids of other content.', { cause: error })
          : error
      }
    })
  }

  #listBlobs(blobHashes: string[]): PackageBlob[] {
    const readable = blobHashes.filter((blobHash) => this.#core.blobReferences.canAccessBlob(blobHash))
    const rows = this.#blobs.getAssetBlobRows(readable)
    return blobHashes.map((hash) => {
      const { kind, mimeType = null, sizeBytes = null } = rows.get(hash) ?? {}
      return { hash, packagePath: blobPackagePath(hash), included: false, ...(kind && { kind }), mimeType, sizeBytes }
    })
  }

  /** A copy may have been edited or damaged since, and would make the whole package useless: then an older one serves. */
  async #addBlob(zip: StoredZipWriter, { hash, packagePath }: PackageBlob): Promise<boolean> {
    if (!this.#core.blobReferences.canAccessBlob(hash)) return false
    const copies = this.#core.db
      .prepare<[string], string>(
        `SELECT file_path FROM asset_files WHERE blob_hash = ? AND availability = 'available' ORDER BY updated_at DESC, rowid DESC`,
      )
      .pluck()
      .all(hash)
    for (const filePath of copies.filter((path) => existsSync(path))) {
      const file = await open(filePath)
      try {
        if (await zip.addFile(packagePath, file, digitsOf(hash))) return true
      } finally {
        await file.close()
      }
    }
    return false
  }

  /** Some at a time, so that one is being read while the disk still writes another. */
  async #storeBlobs(
    zip: StoredZip,
    included: readonly IncludedBlob[],
    onProgress?: (share: number) => void,
  ): Promise<Map<string, BlobFile>> {
    const waiting = [...included]
    const total = waiting.length
    const blobsPerPercent = Math.ceil(total / 100)
    const arrived = new Map<string, BlobFile>()
    const storeWaiting = async () => {
      for (let next = waiting.shift(); next; next = waiting.shift()) {
        const [hash, packagePath] = next
        this.#core.assertWorkspaceWritable()
        arrived.set(hash, await this.#storeBlob(zip, hash, packagePath))
        if (arrived.size % blobsPerPercent === 0 || arrived.size === total) onProgress?.(arrived.size / total)
      }
    }
    const outcomes = await Promise.allSettled(
      Array.from({ length: BLOBS_AT_A_TIME }, () =>
        storeWaiting().catch((error: unknown) => {
          waiting.length = 0
          throw error
        }),
      ),
    )
    const failure = outcomes.find((outcome) => outcome.status === 'rejected')
    if (failure) throw failure.reason
    return arrived
  }

  async #storeBlob(zip: StoredZip, blobHash: string, path: string): Promise<BlobFile> {
    try {
      return await storeBlobFile(this.#core.assetRoot, zip.readChunks(path), '', blobHash)
    } catch (error) {
      // Only what the operating system reports has a code: a full disk is no fault of the package.
      if (isRecord(error) && error.code !== undefined) throw error
      throw new Error(`Invalid package: blob hash mismatch for ${blobHash}.`, { cause: error })
    }
  }

  /**
   * What the package brought becomes readable. Of what it merely names, only that becomes so which the account could read
   * before. What is known about a blob already stays.
   */
  #register(blobs: readonly PackageBlob[], arrived: ReadonlyMap<string, BlobFile>, workspaceId: string): void {
    const { blobReferences, repositories } = this.#core
    for (const { hash, kind, mimeType, sizeBytes } of blobs) {
      const file = arrived.get(hash)
      repositories.worlds.ensureAssetBlob({ blobHash: hash, kind, mimeType, sizeBytes: file?.sizeBytes ?? sizeBytes })
      if (file) this.#blobs.registerNewFile(file)
    }
    const known = blobReferences.findAccessibleBlobs(blobs.map(({ hash }) => hash))
    const readable = blobs.filter(({ hash }) => arrived.has(hash) || known.has(hash))
    blobReferences.bindBlobsToWorkspace(
      workspaceId,
      'package_asset',
      readable.map(({ hash }) => ({ blobHash: hash, referenceId: hash })),
    )
  }
}

/** Each once, with its place in the package. */
function listIncludedBlobs(zip: StoredZip, blobs: readonly PackageBlob[]): IncludedBlob[] {
  const included = blobs.filter((blob) => blob.included && zip.has(blob.packagePath))
  return [...new Map(included.map(({ hash, packagePath }) => [hash, packagePath]))]
}

function digitsOf(blobHash: string): string {
  return blobHash.slice('sha256:'.length)
}

function isConstraintError(error: unknown): boolean {
  return isRecord(error) && typeof error.code === 'string' && error.code.startsWith('SQLITE_CONSTRAINT')
}
