import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { type CanvasHistoryCommit, ignoredCanvasHistoryCommit, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { recalculateGroupBoundsForWindowResize } from '#schema/canvas/layout/group-frames'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { syncScriptLinkedVideoInputs } from '#schema/canvas/script-linked-videos'
import { applyScriptVideoInputPatch } from '#schema/canvas/script-video-signature'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import type { GeneratedScript } from '#schema/production/generated-script'
import type { CanvasEditor } from '../editor/canvas-editor'

/** Changes a node as it is at that moment. Without a commit of the caller's, the change is an undo step of the user's. */
export interface NodeUpdates {
  /** An updater that answers the node itself changes nothing. */
  updateWindow: (windowId: string, update: NodeUpdater, commit?: CanvasHistoryCommit) => void
  /** Changes of the same fields that follow each other are one undo step; where a generation stands is none. */
  updateWindowData: (windowId: string, patch: JsonRecord, commit?: CanvasHistoryCommit) => void
  /** Where an image generation stands, also that of a world asset. */
  updateImageGenerationTaskData: (windowId: string, patch: JsonRecord, commit?: CanvasHistoryCommit) => void
  updateScriptNodeScript: (windowId: string, script: GeneratedScript, patch?: JsonRecord, commit?: CanvasHistoryCommit) => void

  // For what the program finds out or does by itself. Accepted also while the workspace folder takes no changes.
  updateWindowWithoutHistory: (windowId: string, update: NodeUpdater) => void
  updateWindowDataWithoutHistory: (windowId: string, patch: JsonRecord) => void
  updateScriptNodeScriptWithoutHistory: (windowId: string, script: GeneratedScript, patch?: JsonRecord) => void
}

export type NodeUpdater = (window: CanvasWindow) => CanvasWindow

export function createNodeUpdates(editor: CanvasEditor): NodeUpdates {
  const { documentRef } = editor

  function updateWindow(windowId: string, update: NodeUpdater, commit = recordedCanvasHistoryCommit('node.update')) {
    const document = documentRef.current
    const window = document.windows.find(({ id }) => id === windowId)
    const next = window && update(window)
    if (!next || next === window) return
    const windows = document.windows.map((known) => (known === window ? next : known))
    const isResized = next.width !== window.width || next.height !== window.height
    const groups = isResized
      ? recalculateGroupBoundsForWindowResize(document.groups, windows, windowId, new Date().toISOString())
      : document.groups
    editor.saveDocument({ ...document, windows, groups }, commit)
  }

  function updateWindowData(windowId: string, patch: JsonRecord, commit = createDataCommit(windowId, patch)) {
    updateWindow(windowId, (window) => patchData(window, patch), commit)
  }

  function updateScriptNodeScript(
    windowId: string,
    script: GeneratedScript,
    patch: JsonRecord = {},
    commit = recordedCanvasHistoryCommit('script.update'),
  ) {
    const document = documentRef.current
    if (!document.windows.some(({ id, type }) => id === windowId && type === 'script')) return
    const updatedAt = new Date().toISOString()
    const windows = document.windows.map((window) =>
      window.id === windowId ? { ...window, data: { ...window.data, ...patch, script }, updatedAt } : window,
    )
    editor.saveDocument(syncScriptLinkedVideoInputs({ ...document, windows, updatedAt }), commit)
  }

  const unrecorded = ignoredCanvasHistoryCommit('system.unspecified')
  return {
    updateWindow,
    updateWindowData,
    updateImageGenerationTaskData(windowId, patch, commit = GENERATION_STATE) {
      updateWindow(windowId, (window) => patchImageGeneration(window, patch), commit)
    },
    updateScriptNodeScript,
    updateWindowWithoutHistory: (windowId, update) => updateWindow(windowId, update, unrecorded),
    updateWindowDataWithoutHistory: (windowId, patch) => updateWindowData(windowId, patch, unrecorded),
    updateScriptNodeScriptWithoutHistory: (windowId, script, patch) => updateScriptNodeScript(windowId, script, patch, unrecorded),
  }
}

const GENERATION_STATE = ignoredCanvasHistoryCommit('generation.image-state')

const MEASURED = ignoredCanvasHistoryCommit('system.unspecified')

/** What the program reads from a node's media by itself. */
const MEASURED_KEYS: ReadonlySet<string> = new Set([
  ...['imageWidth', 'imageHeight', 'videoWidth', 'videoHeight'],
  ...['videoPosterBlobHash', 'videoPosterSourceBlobHash', 'videoPosterMimeType'],
])

/** Undoing the start of a generation would drop a run that goes on, and is paid for. */
function createDataCommit(windowId: string, patch: JsonRecord): CanvasHistoryCommit {
  const keys = Object.keys(patch).toSorted()
  if (keys.every((key) => MEASURED_KEYS.has(key))) return MEASURED
  if (keys.some((key) => key === 'status' || key === 'generationRunId' || key === 'generationTaskId')) return GENERATION_STATE
  return recordedCanvasHistoryCommit('node.data', { mergeKey: `node:${windowId}:data:${keys.join(',')}` })
}

function patchData(window: CanvasWindow, patch: JsonRecord): CanvasWindow {
  const data = window.type === 'video-generation' ? applyScriptVideoInputPatch(window.data, patch) : { ...window.data, ...patch }
  if (hasSameFields(window.data, data)) return window
  const next = { ...window, data, updatedAt: new Date().toISOString() }
  return measuresMedia(window.type, patch) ? normalizeWorkbenchWindow(next) : next
}

/** The node then takes the shape of its media. */
function measuresMedia(type: string, patch: JsonRecord): boolean {
  if (type === 'image-generation') return 'imageWidth' in patch || 'imageHeight' in patch
  return type === 'video-generation' && ('videoWidth' in patch || 'videoHeight' in patch)
}

function hasSameFields(first: JsonRecord, second: JsonRecord): boolean {
  const keys = Object.keys(second)
  return keys.length === Object.keys(first).length && keys.every((key) => Object.hasOwn(first, key) && Object.is(first[key], second[key]))
}

function patchImageGeneration(window: CanvasWindow, patch: JsonRecord): CanvasWindow {
  const updatedAt = new Date().toISOString()
  if (window.type === 'image-generation') return { ...window, data: { ...window.data, ...patch }, updatedAt }
  const { imageGeneration } = window.data
  if (window.type !== 'world-asset' || !isRecord(imageGeneration)) return window
  return { ...window, data: { ...window.data, imageGeneration: { ...imageGeneration, ...patch } }, updatedAt }
}
