import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { access, constants, copyFile, open, rm } from 'node:fs/promises'
import { dirname, extname, join, posix } from 'node:path'
import type { MediaExport, MediaPackageExport } from '#bridge/local-store/media'
import { chooseMediaExtension, normalizeMediaExportFileName } from '#schema/media-export-name'
import { extensionFromMimeType, inferAssetKind, normalizeMimeType } from '#schema/media-types'
import { exportFileName } from '#schema/package-file-name'
import type { DialogText } from '../platform/dialogs'
import { assertNotHeld, renameReplacingWithWindowsRetry, retryWhileShared } from '../platform/shared-files'
import type { LocalStore } from '../store'
import type { AssetFile } from '../store/blobs/blob-store'
import { createStoredZip } from '../store/packages/stored-zip-writer'
import type { ChooseDestination } from '../store/requests/services'

type MediaKind = MediaExport['kind']

const TITLES: Readonly<Record<MediaKind, DialogText>> = {
  image: { en: 'Image', zh: '图片', ja: '画像' },
  video: { en: 'Video', zh: '视频', ja: '動画' },
  audio: { en: 'Audio', zh: '音频', ja: '音声' },
}
const ZIP_FILES = { name: { en: 'ZIP Archive', zh: 'ZIP 压缩文件', ja: 'ZIP アーカイブ' }, extensions: ['zip'] }
const CANCELED = { status: 'canceled' } as const

export async function exportStoredMediaFile(
  store: Pick<LocalStore, 'blobs'>,
  { kind, fileName }: MediaExport,
  file: AssetFile,
  chooseDestination: ChooseDestination,
  overwrite = true,
) {
  assertMediaAssetKind(kind, file)
  const extension = resolveMediaExtension(kind, file)
  const defaultPath = normalizeMediaExportFileName(fileName, kind, extension)
  const filePath = await chooseDestination({ defaultPath, filters: [{ name: TITLES[kind], extensions: [extension] }] })
  if (!filePath) return CANCELED
  if (overwrite) await copyToDestination(store, file.filePath, filePath)
  else await copyFile(file.filePath, filePath, constants.COPYFILE_EXCL)
  return { status: 'exported', filePath } as const
}

/** A ZIP archive with the folders "images" and "videos". The files are those of the items, in their order. */
export async function exportStoredMediaPackage(
  { items, fileName = '' }: MediaPackageExport,
  files: readonly AssetFile[],
  chooseDestination: ChooseDestination,
) {
  if (items.length === 0 || items.length !== files.length) throw new Error('Media package assets are incomplete.')
  const defaultPath = exportFileName(fileName, '.zip', 'tovan-media')
  const filePath = await chooseDestination({ defaultPath, filters: [ZIP_FILES] })
  if (!filePath) return CANCELED
  const usedPaths = new Set<string>()
  await createStoredZip(filePath, async (zip) => {
    for (const [index, { blobHash, kind, fileName: wanted }] of items.entries()) {
      const file = files[index]
      if (file?.blobHash !== blobHash) throw new Error(`Media package asset order mismatch at item ${index + 1}.`)
      const path = createUniqueArchivePath(
        `${kind}s/${normalizeMediaExportFileName(wanted, kind, resolveMediaExtension(kind, file))}`,
        usedPaths,
      )
      const source = await open(file.filePath)
      try {
        if (!(await source.stat()).isFile()) throw new Error(`Media package source is not a file: ${path}`)
        await zip.addFile(path, source)
      } finally {
        await source.close()
      }
    }
  })
  return { status: 'exported', filePath, itemCount: items.length } as const
}

/** Fails when no file can be written there, or when a player shows the earlier one on Windows. */
export async function assertDestination(path: string): Promise<void> {
  await access(dirname(path), constants.W_OK)
  if (existsSync(path)) await retryWhileShared(() => assertNotHeld(path))
}

/**
 * The copy gets its name when it is complete: a failure leaves an earlier file of that name alone. One that a project keeps in its folder
 * stays in the studio.
 */
export async function copyToDestination({ blobs }: Pick<LocalStore, 'blobs'>, source: string, destination: string): Promise<void> {
  if (source === destination) return
  const unfinished = join(dirname(destination), `${randomUUID()}.part`)
  try {
    await copyFile(source, unfinished)
    if (existsSync(destination)) await blobs.keepFileAt(destination)
    await renameReplacingWithWindowsRetry(unfinished, destination)
  } catch (error) {
    await rm(unfinished, { force: true })
    throw error
  }
}

function assertMediaAssetKind(wanted: MediaKind, { mimeType, kind }: AssetFile): void {
  const actual = [inferAssetKind(mimeType), kind].find((candidate) => Object.hasOwn(TITLES, candidate))
  if (actual && actual !== wanted) throw new Error(`Stored asset is not a ${wanted}.`)
}

/** Without its dot. */
function resolveMediaExtension(kind: MediaKind, { filePath, mimeType }: AssetFile): string {
  return chooseMediaExtension(kind, [extname(filePath), extensionFromMimeType(normalizeMimeType(mimeType))])
}

/** Archives are unpacked on disks that don't tell upper from lower case. */
function createUniqueArchivePath(path: string, used: Set<string>): string {
  const extension = posix.extname(path)
  let free = path
  for (let number = 2; used.has(free.toLowerCase()); number += 1)
    free = `${path.slice(0, path.length - extension.length)}-${number}${extension}`
  used.add(free.toLowerCase())
  return free
}
