import type { CanvasWindow } from './canvas-document'
import { toMediaVersion } from './generation-run/index'
import { asNode } from './node-data'
import type { CanvasMediaVersionInput } from '../records/canvas-media-version'

const NO_RUN = { runId: '', key: '' }

/** What a node shows now, as an entry of its history. It names no run: the node's may be a later one that has failed. */
export function describeShownMedia(projectId: string, window: CanvasWindow): CanvasMediaVersionInput | undefined {
  const [image, video] = [asNode(window, 'image-generation'), asNode(window, 'video-generation')]
  const version = image
    ? toMediaVersion(projectId, { kind: 'image', node: image, state: image.data, ...NO_RUN })
    : video && toMediaVersion(projectId, { kind: 'video', node: video, state: video.data, ...NO_RUN })
  if (!version?.blobHash) return undefined
  const isUpload = version.source === 'generated' && window.data.canvasRole === 'external_reference'
  return { ...version, source: isUpload ? 'uploaded' : version.source, generationRunId: null, generationTaskId: null }
}
