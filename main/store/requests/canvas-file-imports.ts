/*
 * Takes files from disk into a project's canvas, one after another, and answers with one item per
 * file in the order given. Each file is recognized by its path, checked for size, examined for its
 * real facts and then stored; images are optimized afterwards. An error at any of these steps
 * becomes a failed item with a code, so the remaining files still get their turn.
 */
import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { CanvasFileImport, CanvasMediaItem } from '#bridge/local-store/files'
import { toRecord, toText } from '#schema/record-reading'
import type { CanvasMediaImport } from '../blobs/asset-intake'
import { getCanvasExternalMediaDescriptor } from '../canvas/canvas-external-media'
import { type AcquireWebpCopy, type ImportedImage, optimizeCanvasImportedImage } from '../canvas/canvas-image-optimization'
import type { LocalStore } from '../local-store'
import type { MediaTools } from './services'

export interface CanvasFileServices {
  acquireWebpCopy: AcquireWebpCopy
  media: Pick<MediaTools, 'probeCanvasExternalMedia'>
}

type CanvasFile = CanvasFileImport['files'][number]

class CanvasFileError extends Error {
  readonly code: 'unsupported_format' | 'file_too_large' | 'invalid_media'
  constructor(code: CanvasFileError['code'], filePath: string) {
    super(`${basename(filePath)} can't be imported: ${code}`)
    this.code = code
  }
}

/**
 * The limit applies to each probe, so a batch of several videos may take longer in total.
 */
const PROBE_TIMEOUT_MS = 15_000
/**
 * The keys are format names as sharp reports them. An image in a format that isn't listed is
 * refused, even if sharp can read it.
 */
const IMAGE_TYPES: Readonly<Record<string, string>> = { png: 'image/png', jpeg: 'image/jpeg', webp: 'image/webp' }

/** Files that the user brings onto a canvas. One that can't be taken keeps none of the others out. */
export class CanvasFileImports {
  readonly #store: LocalStore
  readonly #services: CanvasFileServices

  constructor(store: LocalStore, services: CanvasFileServices) {
    this.#store = store
    this.#services = services
  }

  async importMedia({ projectId, files }: CanvasFileImport): Promise<{ items: CanvasMediaItem[] }> {
    const items = await importEach(files, async ({ windowId, filePath }): Promise<CanvasMediaItem> => {
      const { kind, mimeType, maxBytes } = describe(filePath)
      // The size is checked before the content is read, so an oversized file costs only a stat
      // call.
      await requireSize(filePath, maxBytes)
      const facts = kind === 'image' ? await readImage(filePath) : { mimeType, ...(await this.#probe(filePath, kind)) }
      // The facts are spread last and win over the defaults. A probed video of 12.5 seconds
      // replaces the null duration, while an image brings no duration and keeps null.
      const stored = await this.#store.assets.importCanvasExternalMedia(filePath, {
        projectId,
        windowId,
        kind,
        durationSeconds: null,
        ...facts,
      })
      return { status: 'imported', windowId, media: kind === 'image' ? await this.optimize(stored) : stored }
    })
    return { items }
  }

  optimize<Image extends ImportedImage>(image: Image) {
    return optimizeCanvasImportedImage(this.#store, image, this.#services.acquireWebpCopy)
  }

  async #probe(filePath: string, kind: 'video' | 'audio'): Promise<Pick<CanvasMediaImport, 'width' | 'height' | 'durationSeconds'>> {
    const found = await this.#services.media.probeCanvasExternalMedia(filePath, kind, { timeoutMs: PROBE_TIMEOUT_MS })
    if (!found) throw new CanvasFileError('invalid_media', filePath)
    // Only these three fields are passed on, because the caller spreads the result into the import
    // and other probe fields would end up there.
    const { width, height, durationSeconds } = found
    return { width, height, durationSeconds }
  }
}

async function importEach(files: readonly CanvasFile[], importFile: (file: CanvasFile) => Promise<CanvasMediaItem>) {
  const items = []
  for (const file of files) {
    // The catch belongs to the single file. The failed item carries the windowId, which lets the
    // caller match it to its window.
    const item = await importFile(file).catch((error: unknown) => {
      return { status: 'failed' as const, windowId: file.windowId, fileName: basename(file.filePath), errorCode: toErrorCode(error) }
    })
    items.push(item)
  }
  return items
}

function toErrorCode(error: unknown) {
  if (error instanceof CanvasFileError) return error.code
  // A full disk, an exhausted quota and a full database share one code. Whatever isn't recognized
  // counts as read_failed.
  const isFull = /^(ENOSPC|EDQUOT|SQLITE_FULL)$/.test(toText(toRecord(error).code))
  return isFull ? ('drive_full' as const) : ('read_failed' as const)
}

function describe(filePath: string) {
  const descriptor = getCanvasExternalMediaDescriptor(filePath)
  if (!descriptor) throw new CanvasFileError('unsupported_format', filePath)
  return descriptor
}

async function requireSize(filePath: string, maxBytes: number): Promise<void> {
  const found = await stat(filePath)
  // This is a plain error, so a folder is reported as read_failed and not as an unsupported
  // format.
  if (!found.isFile()) throw new Error('Canvas media path must point to a file.')
  // A file of exactly maxBytes is still accepted.
  if (found.size > maxBytes) throw new CanvasFileError('file_too_large', filePath)
}

/** What the file really is, whatever its name says, and its size as it is shown. */
export async function readImage(filePath: string): Promise<{ mimeType: string; width: number; height: number }> {
  const { default: sharp } = await import('sharp')
  // It would keep the user's file open.
  sharp.cache(false)
  // Unreadable content becomes null here, so that it ends as invalid_media below instead of the
  // general read_failed.
  const found = await sharp(filePath)
    .metadata()
    .catch(() => null)
  const mimeType = IMAGE_TYPES[found?.format ?? '']
  if (!found || !mimeType) throw new CanvasFileError('invalid_media', filePath)
  // Browsers turn every image as its EXIF data asks, except a WebP.
  const { width, height } = found.format === 'webp' ? found : found.autoOrient
  // A JPEG stored as 4000 by 3000 whose EXIF data asks for a quarter turn is reported as 3000 by
  // 4000.
  return { mimeType, width, height }
}
