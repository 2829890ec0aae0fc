/*
 * Sorts what the user pastes, drops or uploads and hands it to the import actions, which create
 * the nodes. A paste tries a node copied on the canvas first, then text that is meant as text,
 * then files or pictures, then a picture's address. Reading the clipboard, fetching and choosing
 * files all take time, so the editor may have closed meanwhile, and this is checked before work
 * goes on. The only state kept here is the last pointer position, from which the place for a paste
 * is worked out.
 */
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasMediaKind } from '../node-types/module-definition'
import { CANVAS_MEDIA_FILE_ACCEPT } from '../files/canvas-file-types'
import { pickCanvasFiles } from '../files/canvas-file-picker'
import { appToast } from '../../foundation/toasts'
import { readFilePath } from '../../library/asset-files/stored-asset-files'
import { readCurrentCanvasClipboardToken } from '../clipboard/canvas-clipboard-token'
import { isCanvasEditableEvent } from '../clipboard/is-canvas-editable-event'
import type { CanvasEditor } from '../editor/canvas-editor'
import { isBehindModal } from '../keyboard/is-behind-modal'
import { getFolderNodePosition } from '../node-actions/folder-node-position'
import type { WantedPlace } from '../node-actions/new-node'
import { fetchDroppedImage, findDroppedMediaUrl } from './fetch-dropped-image'
import { canvasImportSlot } from '../features/workbench-slots'

/** Brings onto the canvas what the user pastes, drops or chooses. */
export interface CanvasPasteActions {
  importCanvasDrop: (input: CanvasDropInput, position: CanvasPoint) => Promise<void>
  /** Where the pointer was last on the canvas, unless a position is given. */
  requestCanvasPaste: (position?: CanvasPoint) => Promise<void>
  handleNativePaste: (event: ClipboardEvent) => Promise<void>
  requestCanvasUpload: (position?: CanvasPoint) => Promise<void>
  /**
   * Puts the chosen file into an existing node instead of creating one.
   */
  requestMediaUpload: (windowId: string, kind: CanvasMediaKind) => Promise<void>
  /** In the window's pixels. */
  rememberCanvasPointer: (pointer: CanvasPoint) => void
}

/** What a drop or a paste holds. */
export interface CanvasDropInput {
  files: readonly File[]
  html: string
  uriList: string
  plainText: string
  downloadUrl: string
}

export function createCanvasPasteActions(editor: CanvasEditor): CanvasPasteActions {
  const { get } = editor
  // Kept in window pixels and converted only when something is pasted, so that panning or zooming
  // in between is taken into account.
  let lastPointer: CanvasPoint | undefined

  // The folder view has its own rule for positions. On the canvas, stepsAside lets the new node
  // move off a place that is taken; a position chosen by the user comes without it and is kept.
  function getPastePosition(): WantedPlace {
    if (get().projectView === 'folder') return getFolderNodePosition(editor)
    const place = lastPointer ? editor.screenToWorld(lastPointer.x, lastPointer.y) : editor.getCanvasCenter()
    return { ...place, stepsAside: true }
  }

  // Looked up anew at each use. The slot may be empty, in which case nothing is imported.
  const imports = () => canvasImportSlot.of(editor)

  /** The pointer may be at the edge of the canvas, or over the toolbar, and what is pasted there would be out of sight. */
  function showPasted() {
    // Relies on the new node being the selected one.
    const { selectedWindowId } = get()
    if (selectedWindowId) editor.showNewNode(selectedWindowId)
  }

  function pasteCopied(position: CanvasPoint, token: string | undefined): boolean {
    const isPasted = editor.pasteCopiedWindow(position, token)
    if (isPasted) showPasted()
    return isPasted
  }

  // Text of nothing but white space counts as unsupported and makes no node.
  function pasteText(text: string, position: WantedPlace) {
    if (!text.trim()) tellUnsupported()
    else if (imports()?.placeText(text, position)) showPasted()
  }

  /** False when there was nothing to import. */
  async function importFiles(files: readonly File[], position: WantedPlace): Promise<boolean> {
    // A path marks a file on the disk; a picture out of a page or the clipboard has none. With a
    // path for the first and third of three files, these two are imported together, and the second
    // only if it is an image. Of several images without a path just the first is used.
    const paths = await Promise.all(files.map(readFilePath))
    const stored = files.filter((_, index) => paths[index])
    const picture = files.find((file, index) => !paths[index] && file.type.startsWith('image/'))
    if (stored.length > 0) await imports()?.importFiles(stored, position)
    if (picture) await imports()?.importClipboardImage(picture, position)
    return stored.length > 0 || picture !== undefined
  }

  async function importImageFrom(url: string, position: WantedPlace) {
    const { t } = get()
    const notice = appToast.loading(t('canvas.import.processing'))
    const image = await fetchDroppedImage(url).catch(() => undefined)
    // Dismissed before the check below, or the notice would stay when the editor has closed during
    // the fetch.
    appToast.dismiss(notice)
    if (!editor.isOpen()) return
    if (image) await imports()?.importClipboardImage(image, position)
    else appToast.error(t('canvas.import.errors.readFailed'))
  }

  function tellUnsupported() {
    appToast.warning(get().t('canvas.import.errors.unsupported'))
  }

  /** True when a node came of it. */
  async function importClipboardItem(item: ClipboardItem, position: WantedPlace): Promise<boolean> {
    // getType rejects for a type that the item lacks, so a missing one is read as empty text.
    const read = async (type: string) => (item.types.includes(type) ? (await item.getType(type)).text() : '')
    const html = await read('text/html')
    // False sends requestCanvasPaste on to the clipboard's plain text, which is where copied text
    // gets pasted.
    if (isCopiedText(html, await read('text/plain'))) return false
    const imageType = item.types.find((type) => type.startsWith('image/'))
    // When the picture itself gives no node, the address in the HTML is still tried.
    if (imageType && (await imports()?.importClipboardImage(await item.getType(imageType), position))) return true
    const url = findDroppedMediaUrl({ html, uriList: '', downloadUrl: '' })
    const image = url && (await fetchDroppedImage(url).catch(() => undefined))
    return image ? ((await imports()?.importClipboardImage(image, position)) ?? false) : false
  }

  return {
    rememberCanvasPointer(pointer) {
      lastPointer = pointer
    },

    // Files come first, then an address. Plain text isn't placed from a drop but answered with a
    // notice.
    async importCanvasDrop(input, position) {
      if (await importFiles(input.files, position)) return
      const url = findDroppedMediaUrl(input)
      if (url) await importImageFrom(url, position)
      else tellUnsupported()
    },

    // The default position is worked out at the call, before anything is awaited, so moving the
    // pointer meanwhile doesn't shift the paste.
    async requestCanvasPaste(position: WantedPlace = getPastePosition()) {
      const token = await readCurrentCanvasClipboardToken()
      if (!editor.isOpen() || pasteCopied(position, token)) return
      try {
        const items = navigator.clipboard.read ? await navigator.clipboard.read() : []
        // Stops at the first item that gives a node, so several items don't make several nodes.
        for (const item of items) if (await importClipboardItem(item, position)) return
        const text = await navigator.clipboard.readText()
        if (editor.isOpen()) pasteText(text, position)
      } catch (error) {
        if (editor.isOpen()) appToast.errorFrom(error, get().t('canvas.import.errors.readFailed'))
      }
    },

    async handleNativePaste(event) {
      const { clipboardData } = event
      if (!clipboardData || event.defaultPrevented || isBehindModal() || isCanvasEditableEvent(event)) return
      // Has to happen before the first await, since an event that has been dispatched can't be
      // prevented any more.
      event.preventDefault()
      // The data are gone once the event has ended.
      const files = [...clipboardData.files]
      const html = clipboardData.getData('text/html')
      const text = clipboardData.getData('text/plain')
      const position = getPastePosition()
      const token = await readCurrentCanvasClipboardToken(html)
      if (!editor.isOpen() || pasteCopied(position, token)) return
      // Asked before the files, because copied text may bring a picture file along that
      // importFiles would take instead.
      if (isCopiedText(html, text)) {
        pasteText(text, position)
        return
      }
      if (await importFiles(files, position)) return
      const url = findDroppedMediaUrl({ html, uriList: '', downloadUrl: '' })
      if (url) await importImageFrom(url, position)
      else pasteText(text, position)
    },

    async requestCanvasUpload(position) {
      const files = await pickCanvasFiles()
      if (editor.isOpen()) await imports()?.importFiles(files, position ?? { ...editor.getCanvasCenter(), stepsAside: true })
    },
    async requestMediaUpload(windowId, kind) {
      const [file] = await pickCanvasFiles({ accept: CANVAS_MEDIA_FILE_ACCEPT[kind], multiple: false })
      // Closing the dialog without a choice leaves file undefined, and the node keeps its media.
      if (file && editor.isOpen()) await imports()?.replaceExternalMedia(windowId, kind, file)
    },
  }
}

/** A chapter from a page or a document comes with the pictures in it, or with one of itself, and is wanted as text all the same. */
function isCopiedText(html: string, text: string): boolean {
  // '<p>Rain fell.</p><img>' has the text "Rain fell." in its body and counts as text. An '<img>'
  // alone has none, so it is treated as a picture even when the plain text holds its address.
  // Without HTML the answer is false too, and plain text is then pasted only after files and
  // addresses have been ruled out.
  return text.trim() !== '' && new DOMParser().parseFromString(html, 'text/html').body.textContent.trim() !== ''
}
