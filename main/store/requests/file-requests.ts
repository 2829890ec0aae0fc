import { basename } from 'node:path'
import type { ImportedAssets, WebImage } from '#bridge/local-store/files'
import { failureMessage } from '#schema/generation/technical-message'
import { isRecord } from '#schema/record-reading'
import { answer, type Handlers, isGivenFile, type Sender } from '../../platform/bridge'
import type { AssetFileImport } from '../blobs/asset-intake'
import type { LocalStore } from '../local-store'
import { requireString } from './argument-readers'
import { CanvasFileImports, type CanvasFileServices } from './canvas-file-imports'
import type { FileDialogs } from './file-dialogs'
import { canvasExternalMediaImportInput, importAssetFileInput, importAssetFilePathsInput, storeGeneratedAssetInput } from './file-inputs'
import { importNovelDocument, NOVEL_EXTENSIONS } from './novel-documents'
import { byId, byInput } from './request-forms'
import type { ParseNovelDocument } from './services'

export interface FileServices extends CanvasFileServices {
  systemLinks: Record<'openPath' | 'showItemInFolder', (path: string) => Promise<void>>
  parseNovelDocument: ParseNovelDocument
  fetchWebImage: (url: string) => Promise<WebImage>
}

const ASSET_FILES = { en: 'Assets', zh: '素材文件', ja: '素材ファイル' }
const NOVEL_FILES = [
  { name: { en: 'Novel documents', zh: '小说文档', ja: '小説の文書' }, extensions: NOVEL_EXTENSIONS },
  { name: { en: 'Text', zh: '文本', ja: 'テキスト' }, extensions: ['txt', 'md', 'markdown'] },
  { name: 'Word', extensions: ['doc', 'docx'] },
  { name: 'PDF', extensions: ['pdf'] },
]

export function fileRequests(store: LocalStore, dialogs: FileDialogs, services: FileServices): Handlers<'localStore'> {
  const { assets } = store
  const canvasFiles = new CanvasFileImports(store, services)
  const { openPath, showItemInFolder } = services.systemLinks
  /** What a canvas says of its films may come from another computer, or from a package of somebody else's. */
  const forExportedFile = (act: (path: string) => Promise<void>) =>
    byId('File path', (filePath) => {
      if (!store.settings.isExportedFile(filePath)) throw new Error('The studio has not exported that file on this computer.')
      return act(filePath)
    })
  return {
    openExportedFile: forExportedFile(openPath),
    revealExportedFile: forExportedFile(showItemInFolder),
    importAssetFile: byInput(importAssetFileInput, async (options, sender) => {
      const { extensions } = options
      const filters = extensions?.length ? [{ name: ASSET_FILES, extensions }] : undefined
      const filePath = await dialogs.showRememberedOpenDialog(sender, filters)
      return filePath === null ? null : assets.importAssetFile(filePath, options)
    }),
    importAssetFilePaths: answer(importAssetFilePathsInput, (filePaths, options, sender) => {
      requireGivenFiles(sender, filePaths)
      return importAssetFiles(store, filePaths, options)
    }),
    importCanvasExternalMedia: byInput(canvasExternalMediaImportInput, (media, sender) => {
      requireGivenFiles(sender, filePathsOf(media))
      return canvasFiles.importMedia(media)
    }),
    storeGeneratedAsset: byInput(storeGeneratedAssetInput, async (input) => {
      const asset = await assets.storeGeneratedAsset(input)
      const isPasted = input.kind === 'canvas_external_image' && input.generationSource?.source === 'canvas_clipboard'
      return isPasted ? canvasFiles.optimize(asset) : asset
    }),
    fetchWebImage: byId('Image address', services.fetchWebImage),
    ...novelRequests(store, dialogs, services.parseNovelDocument),
  }
}

function novelRequests(store: LocalStore, dialogs: FileDialogs, parse: ParseNovelDocument): Handlers<'localStore'> {
  return {
    importNovelDocument: async (sender) => {
      const filePath = await dialogs.showRememberedOpenDialog(sender, NOVEL_FILES)
      return filePath === null ? { status: 'canceled' } : importNovelDocument(store.assets, parse, filePath)
    },
    importNovelDocumentFile: byInput(
      (value) => ({ filePath: requireString(isRecord(value) ? value.filePath : undefined, 'Novel document file path') }),
      ({ filePath }, sender) => {
        requireGivenFiles(sender, [filePath])
        return importNovelDocument(store.assets, parse, filePath)
      },
    ),
  }
}

async function importAssetFiles(store: LocalStore, filePaths: readonly string[], options: AssetFileImport): Promise<ImportedAssets> {
  const imported: ImportedAssets = { assets: [], failed: [] }
  for (const filePath of filePaths) {
    try {
      imported.assets.push(await store.assets.importAssetFile(filePath, options))
    } catch (error) {
      imported.failed.push({ fileName: basename(filePath), message: failureMessage(error) })
    }
  }
  return imported
}

function filePathsOf({ files }: { files: readonly { filePath: string }[] }): string[] {
  return files.map(({ filePath }) => filePath)
}

/** A page can name any path. It may only have the files that the user gave it. */
function requireGivenFiles({ window }: Sender, filePaths: readonly string[]): void {
  const other = filePaths.find((filePath) => !isGivenFile(window, filePath))
  if (other !== undefined) throw new Error(`${basename(other)} was neither dropped on this window nor chosen in it.`)
}
