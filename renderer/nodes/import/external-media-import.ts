/*
 * Brings pictures, videos and sounds into the canvas as new nodes. Files of a known kind with a
 * readable path are sent to the store in batches, and its answers are matched by window ids that
 * were made beforehand. Nodes are first built apart from the document, then their versions are
 * recorded, and only then are they placed and saved in one commit. The open state is checked again
 * after each long wait, and what failed is told in a single notice at the end.
 */
import { CANVAS_EXTERNAL_BATCH_MAXIMUM, type CanvasMediaItem, type ImportedCanvasMedia } from '#bridge/local-store/files'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createId } from '#schema/canvas/create-id'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { readFilePath } from '../../library/asset-files/stored-asset-files'
import { type LocalStore, localStore } from '../../library/local-store'
import { captureAnalyticsEvent } from '../../library/analytics/analytics'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { NOTHING_SELECTED, selectOnlyWindow } from '../../workbench/editor/editor-state'
import { createNode, type WantedPlace } from '../../workbench/node-actions/new-node'
import type { CanvasMediaKind } from '../../workbench/node-types/module-definition'
import { classifyCanvasExternalMedia } from '../../workbench/files/canvas-file-types'
import { createExternalMediaData, MEDIA_NODE_TYPES } from './external-media-data'
import { createExternalMediaTitle } from './external-media-title'
import { describeImportFailure, IMPORT_ERRORS } from './import-errors'
import { placeBatch, settleImportPosition } from './import-places'
import { recordImportedMedia } from './imported-media-versions'

export interface ExternalMediaImport {
  /** Pictures, videos and sounds: a new node for each. */
  importExternalMedia: (files: readonly File[], position: WantedPlace) => Promise<void>
}

interface MediaFile {
  /** Its place among all files that the user gave. */
  index: number
  /**
   * Made before the request. It ties the store's answer to the file and later becomes the id of
   * the node.
   */
  windowId: string
  kind: CanvasMediaKind
  name: string
  filePath: string
}

interface ImportedNode {
  /**
   * Kept from the file, so that the node gets the cell that matches its place in the drop.
   */
  index: number
  kind: CanvasMediaKind
  window: CanvasWindow
  media: ImportedCanvasMedia
}

const DEFAULT_NAMES = {
  image: 'canvas.externalImages.defaultName',
  video: 'canvas.externalMedia.defaultVideoName',
  audio: 'canvas.externalMedia.defaultAudioName',
} as const

export function createExternalMediaImport(editor: CanvasEditor): ExternalMediaImport {
  const { get, set, documentRef } = editor

  async function importExternalMedia(files: readonly File[], position: WantedPlace) {
    const store = localStore()
    if (!store || files.length === 0) return
    const { t, project } = get()
    // Drops files of other kinds and those without a path. The count of failures still includes
    // them, as it starts from all given files.
    const mediaFiles = await findMediaFiles(files)
    if (mediaFiles.length === 0) {
      appToast.error(t('canvas.externalMedia.errors.unavailable'))
      return
    }
    const notice = appToast.loading(t('canvas.import.processing'))
    try {
      const items = await requestImport(store, project.id, mediaFiles)
      if (!editor.isOpen()) return
      const nodes = createNodes(mediaFiles, items)
      // Versions come first: if one can't be recorded, the document stays as it was and the user
      // has already been told why.
      if (nodes.length > 0 && !(await recordVersions(store, project.id, nodes))) return
      if (!editor.isOpen() || (nodes.length > 0 && !addNodes(nodes, files.length, position))) return
      tellFailures(items, files.length, nodes.length)
    } catch (error) {
      if (editor.isOpen()) appToast.errorFrom(error, t('canvas.externalMedia.errors.unavailable'))
    } finally {
      // Runs after the early returns as well, so the loading notice never outlives the import.
      appToast.dismiss(notice)
    }
  }

  function createNodes(files: readonly MediaFile[], items: readonly CanvasMediaItem[]): ImportedNode[] {
    const { t, moduleDefinitionMap } = get()
    const itemsByWindowId = new Map(items.map((item) => [item.windowId, item]))
    // A copy that grows with each node made. The second `shot.mp4` of a drop thus sees the first
    // and becomes `shot-1.mp4`, while the document itself is still untouched.
    const windows = [...documentRef.current.windows]
    const nodes: ImportedNode[] = []
    for (const { index, windowId, kind, name } of files) {
      const item = itemsByWindowId.get(windowId)
      const definition = moduleDefinitionMap.get(MEDIA_NODE_TYPES[kind])
      // Skips files that have no answer or failed, and also those that the store found to be of
      // another kind than their name or type suggested.
      if (item?.status !== 'imported' || item.media.kind !== kind || !definition) continue
      const { media } = item
      const title = createExternalMediaTitle(windows, name || t(DEFAULT_NAMES[kind]))
      const data = createExternalMediaData(kind, media, { fileName: name, title })
      // The position is only a filler. The real one is known once all sizes are, in `addNodes`.
      const node = createNode(definition, { x: 0, y: 0 }, windows, { data, title })
      // The node's own id gives way to the one that the store was asked with.
      const window = normalizeWorkbenchWindow({ ...node, id: windowId, updatedAt: media.createdAt })
      windows.push(window)
      nodes.push({ index, kind, window, media })
    }
    return nodes
  }

  async function recordVersions(store: LocalStore, projectId: string, nodes: readonly ImportedNode[]): Promise<boolean> {
    try {
      // One after the other, so the versions are recorded in the order of the files. The first
      // failure stops the rest.
      for (const { kind, window, media } of nodes) await recordImportedMedia(store, projectId, window, kind, media)
      return true
    } catch (error) {
      if (editor.isOpen()) appToast.errorFrom(error, describeImportFailure(error, get().t))
      return false
    }
  }

  /** Files that became no node leave their place empty. */
  function addNodes(nodes: readonly ImportedNode[], fileCount: number, position: WantedPlace): boolean {
    // Starts with a default cell for each file, then puts in the true sizes of those that became
    // nodes. If the second of three files failed, its cell remains in the row with nothing in it.
    const sizes = Array.from({ length: fileCount }, () => readCell())
    for (const { index, window } of nodes) sizes[index] = { width: window.width, height: window.height }
    const document = documentRef.current
    const places = placeBatch(settleImportPosition(position, 0, sizes, document), sizes)
    // The index is that of the file, not of the node, as the two differ after a failure.
    const added = nodes.map(({ index, window }) => ({ ...window, ...places[index] }))
    const next = { ...document, windows: [...document.windows, ...added] }
    // A refused save returns before the selection, the view and the analytics are touched.
    if (!editor.saveDocument(next, recordedCanvasHistoryCommit('node.import-external-media'))) return false
    const ids = added.map(({ id }) => id)
    // A lone node becomes the single selection, several are selected as a group. Text editing ends
    // in both cases.
    set({ ...(ids.length === 1 ? selectOnlyWindow(ids[0]!) : { ...NOTHING_SELECTED, selectedWindowIds: ids }), editingTextWindowId: null })
    // Nodes that stepped aside may lie out of sight, so the view goes to them. Without that, they
    // lie where the user dropped them.
    if (position.stepsAside && ids.length === 1) editor.showNewNode(ids[0]!)
    else if (position.stepsAside) editor.revealWindows(ids)
    const count = (wanted: CanvasMediaKind) => nodes.filter(({ kind }) => kind === wanted).length
    const counts = { image_count: count('image'), video_count: count('video'), audio_count: count('audio') }
    captureAnalyticsEvent('media imported', { source: 'canvas_drop', ...counts })
    return true
  }

  /** The room for a file of any kind. */
  function readCell() {
    const { moduleDefinitionMap } = get()
    const sizes = Object.values(MEDIA_NODE_TYPES).flatMap((type) => moduleDefinitionMap.get(type)?.defaultSize ?? [])
    // Width and height are taken separately: defaults of 300 by 200 and 200 by 400 give a cell of
    // 300 by 400. The lists can't be empty, since `addNodes` runs only with nodes, and their
    // definitions come from the same map.
    return { width: Math.max(...sizes.map(({ width }) => width)), height: Math.max(...sizes.map(({ height }) => height)) }
  }

  function tellFailures(items: readonly CanvasMediaItem[], total: number, added: number) {
    const { t } = get()
    // Six files and four nodes make two failures, whatever the reason for each.
    const failed = total - added
    if (failed === 0) return
    if (added > 0) {
      appToast.error(interpolateMessage(t('canvas.externalMedia.errors.partial'), { failed, total }))
      return
    }
    const codes = items.flatMap((item) => (item.status === 'failed' ? item.errorCode : []))
    // The order of this list is the rank: the first code found in any answer is told. Codes that
    // aren't listed fall back to the message for a failed read.
    const code = (['unsupported_format', 'file_too_large', 'drive_full'] as const).find((known) => codes.includes(known))
    appToast.error(t(IMPORT_ERRORS[code ?? 'read_failed']))
  }

  return { importExternalMedia }
}

async function findMediaFiles(files: readonly File[]): Promise<MediaFile[]> {
  // The paths are read in parallel, yet the results keep the order of the files. Flattening
  // removes the empty entries, while `index` still tells the original place.
  const found = await Promise.all(
    files.map(async (file, index) => {
      const kind = classifyCanvasExternalMedia(file)
      const filePath = kind && (await readFilePath(file))
      return kind && filePath ? [{ index, windowId: createId('window'), kind, name: file.name, filePath }] : []
    }),
  )
  return found.flat()
}

/** An answer for each file. Those after a request that failed have none. */
async function requestImport(store: LocalStore, projectId: string, files: readonly MediaFile[]): Promise<CanvasMediaItem[]> {
  const items: CanvasMediaItem[] = []
  for (let start = 0; start < files.length; start += CANVAS_EXTERNAL_BATCH_MAXIMUM) {
    const batch = files.slice(start, start + CANVAS_EXTERNAL_BATCH_MAXIMUM).map(({ windowId, filePath }) => ({ windowId, filePath }))
    try {
      items.push(...(await store.importCanvasExternalMedia({ projectId, files: batch })).items)
    } catch (error) {
      // With no answers yet, the error goes to the caller and the whole import fails. Otherwise
      // the earlier answers are kept: if the second request for 60 files fails, the first 50 can
      // still become nodes and the other 10 count as failed.
      if (items.length === 0) throw error
      break
    }
  }
  return items
}
