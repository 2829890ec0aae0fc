/*
 * Brings files and generated results into the blob store and records what is known of them.
 * Imports either copy the file under the name of its hash or hash it where it lies, and then write
 * the database entry within the same stepwise write. Generated results go to the blob store in the
 * form they come in, as text, bytes, chunks, a finished download or a file, and are announced as a
 * change once they are stored. File extensions come from a plain file name or from the media type.
 */
import { stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { pathToFileURL } from 'node:url'
import { extensionFromMimeType, inferAssetKind, inferMimeType } from '#schema/media-types'
import type { JsonRecord } from '#schema/record-reading'
import type { StoredAsset } from '#schema/records/stored-asset'
import { decodeGeneratedAssetInput, type EncodedAsset } from './asset-data'
import { type BlobFile, hashFile, IncomingFile, readChunks, storeBlobFile } from './blob-files'
import { type BlobStore, toStoredAsset } from './blob-store'
import type { StoreCore } from '../store-core'

export interface AssetFileImport {
  kind?: string
  /** The allowed ones, with or without their dots; all when there are none. */
  extensions?: readonly string[]
  /** The file itself becomes the stored copy. */
  preserveSourcePath?: boolean
}

/**
 * Type, size and length are recorded as the caller gives them; nothing is measured on this way.
 */
export interface CanvasMediaImport {
  projectId: string
  /** The canvas node. */
  windowId: string
  kind: 'image' | 'video' | 'audio'
  mimeType: string
  width: number | null
  height: number | null
  durationSeconds: number | null
  preserveSourcePath?: boolean
  /** Ends the reading of a file that stays where it is. */
  signal?: AbortSignal
}

/** What isn't known of its size and length is null. */
export type ImportedCanvasMedia = Omit<StoredAsset, 'previewUrl' | 'width' | 'height' | 'durationSeconds'> &
  Pick<CanvasMediaImport, 'width' | 'height' | 'durationSeconds'> & { previewUrl: string }

/**
 * What is left out gets filled in: the kind from the media type, the name from the extension, and
 * null for size and length.
 */
export interface GeneratedAsset extends EncodedAsset {
  kind?: string
  fileName?: string
  width?: number | null
  height?: number | null
  durationSeconds?: number | null
  generationSource?: JsonRecord
}

/**
 * The form of `content` decides how it is written: bytes at once, an iterable chunk by chunk, an
 * `IncomingFile` by handing it over.
 */
export interface GeneratedMedia {
  kind: 'image' | 'video' | 'audio'
  content: Uint8Array | AsyncIterable<Uint8Array> | IncomingFile
  mimeType: string | null
  fileName: string
  /** A video's are measured when absent. */
  width?: number | null
  height?: number | null
  durationSeconds?: number | null
  generationSource: JsonRecord
}

/**
 * With nothing given, the file counts as an MP4 video named composed.mp4.
 */
export interface ComposedFile {
  kind?: string
  mimeType?: string
  fileName?: string
  durationSeconds?: number | null
  generationSource?: JsonRecord
}

/** Every way on which files and generated results get into the store. */
export class AssetIntake {
  readonly #core: StoreCore
  readonly #blobs: BlobStore

  constructor(core: StoreCore, blobs: BlobStore) {
    this.#core = core
    this.#blobs = blobs
  }

  async importAssetFile(filePath: string, { kind, extensions = [], preserveSourcePath }: AssetFileImport = {}): Promise<StoredAsset> {
    // Checked before the write begins, as is the extension, so a refused file leaves nothing
    // behind.
    await requireFile(filePath, 'Asset path must point to a file.')
    const extension = extname(filePath).toLowerCase()
    // 'PNG' and '.png' both become '.png', the form in which the file's own extension is compared.
    // A file without an extension matches no entry.
    const allowed = extensions.map((entry) => `.${entry.replace(/^\./, '')}`.toLowerCase())
    if (allowed.length > 0 && !allowed.includes(extension)) {
      throw new Error(`Asset file extension ${extension || '(none)'} is not allowed.`)
    }
    return this.#core.writeInSteps(async () => {
      const file = await this.#takeIn(filePath, extension, preserveSourcePath)
      const mimeType = inferMimeType(extension)
      const known = { kind: kind ?? inferAssetKind(mimeType), mimeType, width: null, height: null, durationSeconds: null }
      // The later spread wins, so what the measuring finds replaces the nulls in `known`.
      const facts = { ...known, ...(await this.#blobs.measure(file.filePath, { ...known, generationSource: {} })) }
      const timestamp = new Date().toISOString()
      const asset = toStoredAsset(file, facts, basename(filePath), timestamp)
      const { fileName, previewUrl } = asset
      // Without a preview address the spread adds nothing, so the key is absent and not empty.
      const generationSource = { source: 'local_import', fileName, ...(previewUrl && { previewUrl }) }
      // The entry follows the file. If copying or hashing fails, no entry names a file that isn't
      // there.
      this.#blobs.upsertAssetBlobAndFile({ ...facts, ...file, generationSource, timestamp })
      return asset
    })
  }

  async importCanvasExternalMedia(
    filePath: string,
    { projectId, windowId, preserveSourcePath, signal, ...facts }: CanvasMediaImport,
  ): Promise<ImportedCanvasMedia> {
    // The workspace is that of the project, whatever account the caller has in mind.
    const { workspaceId } = this.#core.requireProject(projectId)
    await requireFile(filePath, 'Canvas media path must point to a file.')
    return this.#core.writeInSteps(async () => {
      // The extension follows the stated media type and not the name of the dropped file.
      const file = await this.#takeIn(filePath, extensionFromMimeType(facts.mimeType), preserveSourcePath, signal)
      const timestamp = new Date().toISOString()
      const fileName = basename(filePath)
      const generationSource = { source: 'canvas_external_drop', projectId, originalFileName: fileName, importedAt: timestamp }
      // Ties the blob to one node of one canvas: project 'p1' and node 'w2' give 'p1:w2'.
      const referenceId = `${projectId}:${windowId}`
      this.#blobs.upsertCanvasExternalAssetBlobAndFile({ ...facts, ...file, generationSource, timestamp, workspaceId, referenceId })
      // The address leads to the stored copy, or to the source itself when that was kept in place.
      return { ...file, ...facts, fileName, previewUrl: pathToFileURL(file.filePath).href, createdAt: timestamp }
    })
  }

  async storeGeneratedAsset({ generationSource = {}, ...input }: GeneratedAsset): Promise<StoredAsset> {
    const { data, mimeType } = decodeGeneratedAssetInput(input)
    // 'Clip.MP4' is stored as '.mp4' whatever its media type. Without a usable name the media type
    // decides.
    const extension = plainExtension(input.fileName ?? '') ?? extensionFromMimeType(mimeType)
    const { kind = inferAssetKind(mimeType), fileName = `generated${extension}` } = input
    const { width = null, height = null, durationSeconds = null } = input
    const facts = { kind, mimeType, width, height, durationSeconds, generationSource }
    return this.#announce(await this.#blobs.writeAssetBuffer({ data, ...facts, fileName, extension }))
  }

  /** For what a provider delivers, which can be larger than any text could hold. */
  async storeGeneratedMedia({
    content,
    width = null,
    height = null,
    durationSeconds = null,
    ...media
  }: GeneratedMedia): Promise<StoredAsset> {
    const extension = plainExtension(media.fileName) ?? extensionFromMimeType(media.mimeType)
    const asset = { ...media, width, height, durationSeconds, extension }
    // A download has its bytes on disk already, so it is handed over and not read through here.
    if (content instanceof IncomingFile) return this.#announce(await this.#blobs.writeAssetFromIncoming(content, asset))
    const isWhole = content instanceof Uint8Array
    // Chunks are passed on as they come, so a long video needn't fit into memory. The writing
    // starts here, and the change is announced only after the next line has awaited it.
    const storing = isWhole ? this.#blobs.writeAssetBuffer({ ...asset, data: content }) : this.#blobs.writeAssetFromChunks(content, asset)
    return this.#announce(await storing)
  }

  /** For a download that may break off and go on, and is checked before `storeGeneratedMedia` gets it. */
  openIncomingFile(): Promise<IncomingFile> {
    // It lies under the same root as the stored blobs.
    return IncomingFile.open(this.#core.assetRoot)
  }

  /** For a composed video, whose size and length are read from the file itself. */
  async storeGeneratedAssetFromFile(
    filePath: string,
    { kind = 'video', mimeType = 'video/mp4', fileName = 'composed.mp4', durationSeconds = null, generationSource = {} }: ComposedFile = {},
  ): Promise<StoredAsset> {
    // Size is left null for the blob store to fill in, while a length given by the caller is
    // passed along.
    const facts = { kind, mimeType, width: null, height: null, durationSeconds, generationSource }
    return this.#announce(await this.#blobs.writeAssetFromFile(filePath, { ...facts, fileName, extension: '.mp4' }))
  }

  /**
   * Called with an asset that is stored already, so whoever hears of the change can load it. The
   * two imports don't come through here.
   */
  #announce(asset: StoredAsset): StoredAsset {
    this.#core.emitChange('assets', { entityId: asset.blobHash })
    return asset
  }

  /**
   * Either copies the file into the root or takes it as it is. In the second case the result
   * points to the source, which must then stay where it is, unchanged, for the hash to hold.
   */
  async #takeIn(filePath: string, extension: string, preserveSourcePath = false, signal?: AbortSignal): Promise<BlobFile> {
    if (!preserveSourcePath) return storeBlobFile(this.#core.assetRoot, readChunks(filePath), extension)
    const blobHash = `sha256:${await hashFile(filePath, signal)}`
    return { blobHash, sizeBytes: (await stat(filePath)).size, filePath }
  }
}

/**
 * A folder gets the given message. A path that doesn't exist fails in `stat` with the system's own
 * error.
 */
async function requireFile(filePath: string, message: string): Promise<void> {
  if (!(await stat(filePath)).isFile()) throw new Error(message)
}

/** What follows the last dot of a title, such as "Vol. 2 of many", is no extension. */
function plainExtension(fileName: string): string | undefined {
  // The end of the name has to be a dot and 1 to 16 letters or digits. 'Take.MOV' gives '.mov',
  // 'take.final cut' gives undefined, and the caller falls back to the media type.
  return /\.[a-z0-9]{1,16}$/.exec(fileName.toLowerCase())?.[0]
}
