import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { shotVideoWindowId } from '#schema/canvas/episode-ids'
import { isGenerationRunning } from '#schema/canvas/generation-state/run-ownership'
import type { JsonRecord } from '#schema/record-reading'
import type { LocalStore } from '../../store'
import { findMedia, findShot } from '../lookups'
import { settleAgentEdit, syncEpisodeToCanvas } from './episode-canvas'
import { findCanvas, findWindow, type NodeTarget, patchWindow, requireCanvas, withWindow } from './project-canvas'
import { isBusyForTheUser, queueOnNode, SIGNED_ANEW, videoFileFields } from './task-node'

export interface VideoDestination {
  projectId?: string
  canvasWindowId?: string
  shotId?: string
}

const BUSY = 'Video canvas target already has an active generation.'
const NOT_A_VIDEO_NODE = 'Video canvas target was not found or is not a video node.'

/** Fails unless the node that the request names can take a new run. */
export function assertVideoCanvasTarget(store: LocalStore, { projectId, canvasWindowId, shotId }: VideoDestination): void {
  if (!canvasWindowId) return assertShotIsNotTheUsers(store, shotId)
  if (!projectId) throw new Error('canvasWindowId requires an explicit projectId.')
  const canvas = findCanvas(store, projectId)
  const node = canvas && findWindow(canvas.document, canvasWindowId)
  if (node?.type !== 'video-generation') throw new Error(NOT_A_VIDEO_NODE)
  if (shotId && (findShot(store, shotId)?.episode.projectId !== projectId || node.data.shotId !== shotId)) {
    throw new Error('Video canvas target does not match the canonical Shot.')
  }
  if (isGenerationRunning(node.data)) throw new Error(BUSY)
}

function assertShotIsNotTheUsers(store: LocalStore, shotId: string | undefined): void {
  const target = resolveVideoCanvasTarget(store, { shotId })
  if (target && isBusyForTheUser(findWindow(requireCanvas(store, target.projectId).document, target.windowId))) throw new Error(BUSY)
}

/** The node that is named, else the shot's own, which may not exist yet. */
export function resolveVideoCanvasTarget(
  store: LocalStore,
  { projectId, canvasWindowId, shotId }: VideoDestination,
): NodeTarget | undefined {
  if (projectId && canvasWindowId) return { projectId, windowId: canvasWindowId }
  const { shot, episode } = findShot(store, shotId) ?? {}
  if (!shot || !episode) return undefined
  const { windows } = requireCanvas(store, episode.projectId).document
  const laidOutId = shotVideoWindowId(windows, episode.id, shot.id)
  // A storyboard of the interface has its own nodes, and its own film waits for their clips.
  const ofInterface = windows.findLast(
    ({ type, data }) =>
      type === 'video-generation' && data.shotId === shot.id && data.sourceScriptWindowId === episode.sourceScriptWindowId,
  )
  const isLaidOut = windows.some(({ id }) => id === laidOutId)
  return { projectId: episode.projectId, windowId: (isLaidOut ? undefined : ofInterface?.id) ?? laidOutId }
}

/** The node that another run for that destination would give a new clip, if it has one. */
export function findNodeWithClip(store: LocalStore, destination: VideoDestination): CanvasWindow | undefined {
  const target = resolveVideoCanvasTarget(store, destination)
  const node = target && findWindow(requireCanvas(store, target.projectId).document, target.windowId)
  return node?.data.videoBlobHash ? node : undefined
}

/** Lays the shot's episode out when its node is missing. */
export function ensureMcpVideoCanvasWindow(store: LocalStore, destination: VideoDestination): NodeTarget | undefined {
  const target = resolveVideoCanvasTarget(store, destination)
  if (!target || findWindow(requireCanvas(store, target.projectId).document, target.windowId)) return target
  const episode = findShot(store, destination.shotId)?.episode
  if (episode) syncEpisodeToCanvas(store, { projectId: episode.projectId, episodeId: episode.id })
  return target
}

export function queueVideoNode(store: LocalStore, { projectId, windowId }: NodeTarget, taskId: string, settings: JsonRecord): void {
  const canvas = requireCanvas(store, projectId)
  const node = findWindow(canvas.document, windowId)
  if (!node) throw new Error(NOT_A_VIDEO_NODE)
  queueOnNode(store, canvas, node, taskId, settings)
}

/** Puts finished videos on their shots' nodes. Only the hashes are the agent's: all else about a file is the store's to say. */
export function placeShotVideos(
  store: LocalStore,
  projectId: string,
  episodeId: string,
  videos: readonly { shotId: string; blobHash: string; taskId?: string }[],
) {
  for (const { shotId, blobHash, taskId } of videos) {
    const file = findMedia(store, blobHash, 'video')
    if (!file) throw new Error(`Video ${blobHash} of Shot ${shotId} is not an accessible video.`)
    const canvas = requireCanvas(store, projectId)
    const node = findWindow(canvas.document, shotVideoWindowId(canvas.document.windows, episodeId, shotId))
    if (!node) throw new Error(`Shot ${shotId} does not belong to Episode ${episodeId}.`)
    if (isGenerationRunning(node.data)) throw new Error(BUSY)
    if (node.data.videoBlobHash === blobHash && node.data.status === 'complete') continue
    const completedAt = new Date().toISOString()
    const shown = patchWindow(node, {
      ...videoFileFields(file),
      status: 'complete',
      completedAt,
      generationTaskId: taskId,
      generationError: undefined,
      ...SIGNED_ANEW,
    })
    const { mimeType, sizeBytes, width = null, height = null, durationSeconds = null } = file
    store.mediaVersions.commitCanvasMediaVersion(
      {
        ...{ projectId, windowId: node.id, mediaKind: 'video', source: taskId ? 'generated' : 'uploaded', createdAt: completedAt },
        ...{ blobHash, mimeType, sizeBytes, width, height, durationSeconds },
        generationRunId: taskId ?? null,
        generationTaskId: taskId ?? null,
        generationSnapshot: { assetFilePath: file.filePath, completedAt },
      },
      settleAgentEdit(canvas.document, withWindow(canvas.document, shown)),
      canvas.revision,
      true,
    )
  }
}
