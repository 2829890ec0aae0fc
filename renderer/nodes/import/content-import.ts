/*
 * Turns dropped files, a pasted picture or placed text into nodes. A drop is sorted by kind:
 * documents and tables are handled one after the other, media are gathered and passed on together
 * at the end, and the rest leads to one warning. Work that waits for the store checks afterwards
 * whether the editor is still open, and changes nothing if it isn't. Positions are settled once
 * for the whole drop, then offset by the number of documents before each item.
 */
import type { CanvasPoint } from '#canvas/canvas-point'
import { getClosestImportedMediaAspectRatioId } from '#schema/generation/media-aspect-ratios'
import { setFields } from '#schema/production/set-fields'
import type { JsonRecord } from '#schema/record-reading'
import { appToast } from '../../foundation/toasts'
import { readFilePath } from '../../library/asset-files/stored-asset-files'
import { localStore } from '../../library/local-store'
import { blobToDataUrl } from '../../workbench/clipboard/clipboard-image'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { getSelectedWindow } from '../../workbench/editor/editor-selectors'
import { classifyCanvasFile } from '../../workbench/files/canvas-file-types'
import { describeImportFailure } from './import-errors'
import { offsetImportPosition, settleImportPosition } from './import-places'
import { createUploadedMediaVersion, persistImportedMediaHistory } from './imported-media-versions'
import { createSlot } from '../../workbench/features/slot'
import { readNodeText } from '../../workbench/node-actions/change-node-text'
import type { WantedPlace } from '../../workbench/node-actions/new-node'
import { createTextPatch } from '../text/text-node-patches'
import type { CanvasImport } from '../../workbench/features/workbench-slots'
import type { ExternalMediaImport } from './external-media-import'
import { createExternalMediaTitle } from './external-media-title'

/**
 * Makes a script of a table of shots. Resolves when the user has finished with it, so that the next table can have its turn.
 * Without it, tables count as unsupported.
 */
export const spreadsheetImportSlot = createSlot<(file: File, position: CanvasPoint) => Promise<void>>()

/** For a picture or video of unknown size. Few show larger on the canvas. */
const MEDIA_ROOM = { width: 720, height: 720 }

export type ContentImport = Omit<CanvasImport, 'replaceExternalMedia'>

export function createContentImport(editor: CanvasEditor, { importExternalMedia }: ExternalMediaImport): ContentImport {
  const { get } = editor

  // Returns whether a node was made. Text from a document is titled after its file, with a number
  // if that name is taken. Other text passes no title.
  function createTextNode(text: string, position: WantedPlace, sourceDocument?: JsonRecord & { fileName: string }): boolean {
    const { activeWorldId } = get().project
    // `setFields` leaves out what is undefined, so a text without a world or a source document
    // gets no empty keys. That is why a null world is turned into undefined first.
    const data = setFields({ text, editorMode: 'editing', worldId: activeWorldId ?? undefined, sourceDocument })
    const title = sourceDocument && createExternalMediaTitle(editor.documentRef.current.windows, sourceDocument.fileName)
    return editor.createModuleWithData('text-editor', data, position, title) !== undefined
  }

  async function importNovel(file: File, position: WantedPlace) {
    const { t } = get()
    const filePath = await readFilePath(file)
    // A missing path, a missing store and a rejected call all end as undefined here, and are told
    // as a failure to read.
    const answer = filePath
      ? await localStore()
          ?.importNovelDocumentFile({ filePath })
          .catch(() => undefined)
      : undefined
    // The user may have left the project while the file was read. Then neither a node nor a notice
    // appears.
    if (!editor.isOpen()) return
    if (answer?.status === 'imported') {
      // The text goes into the node's own field, so it is split from the details that are kept as
      // the source.
      const { text, ...sourceDocument } = answer.document
      createTextNode(text, position, sourceDocument)
      return
    }
    const isUnsupported = answer?.status === 'failed' && answer.errorCode === 'unsupported_format'
    appToast.error(t(isUnsupported ? 'canvas.import.errors.unsupported' : 'canvas.import.errors.readFailed'))
  }

  /** Media on their own find their place once their sizes are known. */
  function findStart(files: readonly File[], position: WantedPlace): WantedPlace {
    const kinds = files.map(classifyCanvasFile)
    const documentCount = kinds.filter((kind) => kind === 'novel' || kind === 'spreadsheet').length
    const media = kinds.filter((kind) => kind === 'media').map(() => MEDIA_ROOM)
    // With documents in the drop, room for everything is sought before the first one lands. Two
    // texts and a picture ask for two document places and one cell of 720 by 720. Without
    // documents the position passes through unchanged.
    return documentCount > 0 ? settleImportPosition(position, documentCount, media, editor.documentRef.current) : position
  }

  return {
    async importFiles(files, wanted) {
      const position = findStart(files, wanted)
      const importSpreadsheet = spreadsheetImportSlot.of(editor)
      const mediaFiles: File[] = []
      let hasUnsupported = false
      // The place of the next document. It moves on even if an import fails: for a text, a table
      // and a picture, the text gets 0, the table 1 and the picture 2.
      let slot = 0
      for (const file of files) {
        const kind = classifyCanvasFile(file)
        if (kind === 'media') mediaFiles.push(file)
        else if (kind === 'novel') await importNovel(file, offsetImportPosition(position, slot++))
        else if (kind === 'spreadsheet' && importSpreadsheet) {
          // Awaited within the loop, so the files after it wait until the user is done with this
          // table.
          await importSpreadsheet(file, offsetImportPosition(position, slot++))
        } else hasUnsupported = true
      }
      // One call for all media, so that they are laid out and saved as one batch to the right
      // place after the documents.
      if (mediaFiles.length > 0) await importExternalMedia(mediaFiles, offsetImportPosition(position, slot))
      if (hasUnsupported && editor.isOpen()) appToast.warning(get().t('canvas.import.errors.unsupported'))
    },

    async importClipboardImage(image, position) {
      const store = localStore()
      if (!store) return false
      // The project is taken before the waiting starts, so the version is recorded for the one in
      // which the picture was pasted.
      const { t, project } = get()
      const notice = appToast.loading(t('canvas.import.processing'))
      // Set once the node exists, and the basis of the result. If only the history fails to be
      // written, the user sees an error, but the node stays and the answer is true.
      let id: string | undefined
      try {
        // Read before anything is stored, so a picture that can't be decoded leaves nothing in the
        // store.
        const { width, height } = await readImageSize(image)
        const mimeType = image.type || 'image/png'
        // The store takes bare base64, so everything up to the first comma is cut off:
        // `data:image/png;base64,AAAA` becomes `AAAA`. The file is named `.jpg` for JPEG and
        // `.png` for all other types.
        const { originalImage, ...asset } = await store.storeGeneratedAsset({
          ...{ kind: 'canvas_external_image', generationSource: { source: 'canvas_clipboard' }, mimeType, width, height },
          base64Data: (await blobToDataUrl(image)).replace(/^[^,]*,/, ''),
          fileName: `clipboard-${Date.now()}.${mimeType === 'image/jpeg' ? 'jpg' : 'png'}`,
        })
        if (!editor.isOpen()) return false
        const { createdAt } = asset
        const data = {
          ...{ canvasRole: 'external_reference', prompt: '', status: 'complete', completedAt: createdAt },
          ...{ imageBlobHash: asset.blobHash, imageMimeType: asset.mimeType, imageSizeBytes: asset.sizeBytes },
          ...{ imageWidth: width, imageHeight: height },
          renderedAspectRatioId: getClosestImportedMediaAspectRatioId(width, height, 'image'),
          targetAsset: { kind: 'shot_concept', attachToWorld: false },
          generationSource: setFields({
            ...{ source: 'canvas_clipboard', sourceKind: 'canvas-external-reference', importedAt: createdAt },
            originalBlobHash: originalImage?.blobHash,
          }),
        }
        id = editor.createModuleWithData('image-generation', data, position)
        if (!id) return false
        const media = { ...asset, width, height, durationSeconds: null, filePath: '' }
        // Comes after the node is created because the version refers to its id.
        await persistImportedMediaHistory(store, createUploadedMediaVersion(project.id, { id, data }, 'image', media), originalImage)
      } catch (error) {
        if (editor.isOpen()) appToast.errorFrom(error, describeImportFailure(error, t))
      } finally {
        appToast.dismiss(notice)
      }
      return id !== undefined
    },

    placeText(text, position) {
      const selected = getSelectedWindow(get())
      // A text of nothing but spaces or line breaks counts as blank.
      const isBlank = selected?.type === 'text-editor' && readNodeText(selected.data).trim() === ''
      // A blank text node that is selected gets filled, which saves the user an empty node beside
      // the new one.
      return isBlank ? editor.updateWindowData(selected.id, createTextPatch(text)) : createTextNode(text, position)
    },
  }
}

async function readImageSize(image: Blob): Promise<{ width: number; height: number }> {
  const bitmap = await createImageBitmap(image)
  // The numbers are taken before closing, since a closed bitmap reports a size of 0 by 0. Closing
  // frees its pixels without waiting for garbage collection.
  const { width, height } = bitmap
  bitmap.close()
  return { width, height }
}
