import { useEffect } from 'react'
import { CANVAS_CORRECTION } from '#schema/canvas/canvas-history-commit'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { recoverIncompleteMediaGenerationSettings } from '#schema/canvas/media-generation-settings'
import type { CanvasNode, VideoGenerationData } from '#schema/canvas/node-data'
import { localStore } from '../../library/local-store'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { updateMediaAspectRatio } from '../../workbench/node-actions/media-aspect-ratio'
import { useAutomaticWrite } from '../use-automatic-write'
import { fitToCloudModel, type VideoSetup } from './video-setup'

/**
 * Keeps a video that is at rest fit for its model. A stage's rehearsal decides the model, so its patch goes on top. Without a setup
 * the settings stay as they are.
 */
export function useVideoCorrections(
  node: CanvasNode<'video-generation'>,
  setup: VideoSetup | undefined,
  stagePatch: VideoGenerationData | undefined,
) {
  const editor = useCanvasEditor()
  const { id, data } = node
  const isRunning = isGenerationRunning(data)
  const { patch, aspectRatioId } = setup ? fitToCloudModel(setup) : { aspectRatioId: undefined }
  useAutomaticWrite(node, isRunning || !setup ? undefined : { ...patch, ...stagePatch })
  useEffect(() => {
    if (aspectRatioId && !isRunning) updateMediaAspectRatio(editor, id, aspectRatioId, CANVAS_CORRECTION)
  }, [editor, id, aspectRatioId, isRunning])

  const blobWithoutSettings = data.restoredHistory?.incomplete && !data.prompt?.trim() && !isRunning ? data.videoBlobHash : undefined
  useEffect(() => {
    if (!blobWithoutSettings) return
    let isCurrent = true
    localStore()
      ?.listCanvasMediaVersions(editor.get().project.id, id)
      .then((versions) => {
        const version = versions.find(({ blobHash }) => blobHash === blobWithoutSettings)
        const recovered = version && recoverIncompleteMediaGenerationSettings(version)
        if (isCurrent && recovered) editor.updateWindowData(id, recovered, CANVAS_CORRECTION)
      })
      .catch((error: unknown) => console.error('[TovanStudio][canvas] incomplete video history recovery failed', error))
    return () => {
      isCurrent = false
    }
  }, [editor, id, blobWithoutSettings])
}
