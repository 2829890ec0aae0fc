/*
 * Stores the pictures and videos of a stage and writes them to the canvas as nodes. Each action
 * looks up its node module, hands a persist function the callbacks for reading, creating, storing
 * and saving, and then selects the resulting node. Both share one save step, which shapes and
 * places the written nodes, commits the document, and then updates the media history of nodes that
 * existed before. A refused save throws, so the selection stays as it was.
 */
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { type RecordedCanvasCommitKind, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createWindowFromModule } from '#schema/canvas/create-window-from-module'
import { rectsIntersect } from '#interface-rules/layout/canvas-selection'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import {
  type DirectorStageCapture,
  OUTPUT_GAP,
  persistDirectorStageCaptures,
} from '#schema/production/director-stage/director-stage-capture'
import { describeShownMedia } from '#schema/canvas/shown-media-version'
import { storeGeneratedAsset } from '../library/asset-files/stored-asset-files'
import { localStore } from '../library/local-store'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { selectOnlyWindow } from '../workbench/editor/editor-state'
import { type DirectorStagePreviewExport, persistDirectorStagePreviewVideo } from './persist-preview-video'

/** Turns what a stage has captured and recorded into stored media and nodes. Both actions reject when nothing reached the canvas. */
export function createDirectorStageWorkflow(editor: CanvasEditor, store = storeGeneratedAsset) {
  // Called first in both actions, so that a missing module stops them before anything is stored.
  function findModule(type: string, whenMissing: string) {
    const definition = editor.get().moduleDefinitionMap.get(type)
    if (!definition) throw new Error(whenMissing)
    return definition
  }

  function save(document: CanvasDocument, kind: RecordedCanvasCommitKind) {
    // The nodes that were written take the shape of their media, and keep their corner.
    const before = editor.documentRef.current.windows
    // Compared by identity: a window that is still the same object was not written. An equal copy
    // would count as written and be shaped again.
    const unchanged = new Set(before)
    // Grows with each placed node, so that new nodes of one save avoid each other as well as the
    // windows already there.
    const taken = [...before]
    const windows = document.windows.map((window) => {
      if (unchanged.has(window)) return window
      const shaped = { ...normalizeWorkbenchWindow(window), x: window.x, y: window.y }
      // A node that was already on the canvas stays where it is, even if its new shape reaches
      // over a neighbour.
      if (before.some(({ id }) => id === window.id)) return shaped
      const placed = moveBelowCovered(shaped, taken)
      taken.push(placed)
      return placed
    })
    // The open check comes first, so a closed project gets no save call. Both refusals end in the
    // same error.
    if (!editor.isOpen() || !editor.saveDocument({ ...document, windows }, recordedCanvasHistoryCommit(kind))) {
      throw new Error('The canvas did not take the Director Stage output.')
    }
    for (const output of windows.filter((window) => !unchanged.has(window))) {
      const former = before.find(({ id }) => id === output.id)
      // Not awaited: the action can finish before the history is written, and a failure there
      // leaves the saved canvas as it is.
      if (former) void keepReplacedMedia(former, output)
    }
  }

  /** The node's history has its earlier captures and recordings too. Never rejects. */
  async function keepReplacedMedia(former: CanvasWindow, output: CanvasWindow) {
    const store = localStore()
    if (!store) return
    const { id: projectId } = editor.get().project
    const [replaced, shown] = [former, output].map((window) => describeShownMedia(projectId, window))
    // Nothing is written if either window shows no media, or if both show the same content.
    if (!replaced || !shown || replaced.blobHash === shown.blobHash) return
    try {
      const versions = await store.listCanvasMediaVersions(projectId, output.id)
      // The replaced media is added only if the list lacks it, and before the shown one: when hash
      // b gives way to a, the writes are b, then a.
      if (!versions.some(({ blobHash }) => blobHash === replaced.blobHash)) await store.upsertCanvasMediaVersion(replaced)
      await store.upsertCanvasMediaVersion(shown)
    } catch (error) {
      console.error('[TovanStudio][director-stage] media version persistence failed', error)
    }
  }

  function readProject() {
    const { id: projectId, activeWorldId } = editor.get().project
    // Read anew at each call, so that edits made while an asset was being stored are seen. The ids
    // are those from the start of the action.
    return { projectId, activeWorldId, getDocument: () => editor.documentRef.current }
  }

  return {
    async capture(stageWindowId: string, captures: readonly DirectorStageCapture[]): Promise<void> {
      const image = findModule('image-generation', 'Image module is unavailable.')
      const outputs = await persistDirectorStageCaptures(
        {
          ...readProject(),
          imageSize: image.defaultSize,
          createImageWindow: (position, zIndex) => createWindowFromModule(image, position, zIndex),
          async storeGeneratedAsset(asset) {
            // Without the store's preview address: the page can't load a file.
            const { blobHash, sizeBytes, filePath } = await store(asset)
            return { blobHash, sizeBytes, filePath, mimeType: asset.mimeType }
          },
          // Being async, it turns the error of a refused save into a rejection.
          saveDocument: async (document) => save(document as CanvasDocument, 'director-stage.capture'),
        },
        stageWindowId,
        captures,
      )
      // Of several captures the last one ends up selected.
      editor.set(selectOnlyWindow(outputs.at(-1)!.windowId))
    },

    async exportPreview(stageWindowId: string, preview: DirectorStagePreviewExport): Promise<void> {
      const video = findModule('video-generation', 'Video module is unavailable.')
      const { windowId } = await persistDirectorStagePreviewVideo(
        {
          ...readProject(),
          createVideoWindow: (position, zIndex) => createWindowFromModule(video, position, zIndex),
          storeGeneratedAsset: store,
          saveDocument: (document) => save(document, 'director-stage.preview-export'),
        },
        stageWindowId,
        preview,
      )
      editor.set(selectOnlyWindow(windowId))
    },
  }
}

/** All cameras' videos start at one place, which also lies in the grid of their pictures. */
function moveBelowCovered(added: CanvasWindow, others: readonly CanvasWindow[]): CanvasWindow {
  // Moves down only and then tests against all the others again, since the new place may be taken
  // too. A node at y 100 that meets one at y 80 with height 300 goes to 380 plus the gap. As each
  // step lands lower, the search comes to an end.
  const covered = others.find((other) => rectsIntersect(other, added))
  return covered ? moveBelowCovered({ ...added, y: covered.y + covered.height + OUTPUT_GAP }, others) : added
}
