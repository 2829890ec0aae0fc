import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { type RecordedCanvasCommitKind, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createWindowFromModule } from '#schema/canvas/create-window-from-module'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { type DirectorStageCapture, persistDirectorStageCaptures } from '#schema/production/director-stage-capture'
import { storeGeneratedAsset } from '../library/asset-files/stored-asset-files'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { selectOnlyWindow } from '../workbench/editor/editor-state'
import { type DirectorStagePreviewExport, persistDirectorStagePreviewVideo } from './persist-preview-video'

/** Turns what a stage has captured and recorded into stored media and nodes. Both actions reject when nothing reached the canvas. */
export function createDirectorStageWorkflow(editor: CanvasEditor, store = storeGeneratedAsset) {
  function findModule(type: string, whenMissing: string) {
    const definition = editor.get().moduleDefinitionMap.get(type)
    if (!definition) throw new Error(whenMissing)
    return definition
  }

  function save(document: CanvasDocument, kind: RecordedCanvasCommitKind) {
    // The nodes that were written take the shape of their media, and keep their corner.
    const unchanged = new Set(editor.documentRef.current.windows)
    const windows = document.windows.map((window) =>
      unchanged.has(window) ? window : { ...normalizeWorkbenchWindow(window), x: window.x, y: window.y },
    )
    if (!editor.isOpen() || !editor.saveDocument({ ...document, windows }, recordedCanvasHistoryCommit(kind))) {
      throw new Error('The canvas did not take the Director Stage output.')
    }
  }

  function readProject() {
    const { id: projectId, activeWorldId } = editor.get().project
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
          saveDocument: async (document) => save(document as CanvasDocument, 'director-stage.capture'),
        },
        stageWindowId,
        captures,
      )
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
