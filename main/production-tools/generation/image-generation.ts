import { refreshMaterializedWorldCanvases } from '../canvas/episode-canvas'
import { ensureMcpImageCanvasWindow } from '../canvas/image-target'
import { keepInHistory } from '../canvas/task-node'
import { toPlainJson } from '../lookups'
import type { ProductionServices } from '../production-services'
import { normalizeMcpImageEditResult } from './image-edits'
import type { PreparedImageGeneration } from './prepare-image'
import { onCanvas, type ShownGeneration } from './shown-run'
import { attachMcpGeneratedImage } from './world-image-target'

export function imageGeneration(services: ProductionServices, { input, target, canvasTarget }: PreparedImageGeneration): ShownGeneration {
  const { localStore: store, capabilityService } = services
  return {
    kind: 'image',
    input: { ...input, projectId: canvasTarget?.projectId, canvasWindowId: canvasTarget?.windowId },
    target: canvasTarget,
    queue: (node, taskId) => ensureMcpImageCanvasWindow(store, node, input, taskId),
    async generate(onProgress, taskId) {
      const generated = await capabilityService.generateImage({ runId: taskId, ...input }, onProgress)
      try {
        const image = await normalizeMcpImageEditResult(services, input, generated)
        if (!target) return image
        const savedWorldAsset = attachMcpGeneratedImage(store, target, image)
        onCanvas(() => refreshMaterializedWorldCanvases(store, target.worldId))
        return { ...image, savedWorldAsset }
      } catch (error) {
        // It is paid for, whatever failed afterwards.
        if (canvasTarget) onCanvas(() => keepInHistory(store, { ...canvasTarget, kind: 'image', taskId }, toPlainJson(generated)))
        throw error
      }
    },
  }
}
