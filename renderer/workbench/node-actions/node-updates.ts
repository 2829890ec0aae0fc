import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { type CanvasHistoryCommit, ignoredCanvasHistoryCommit, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { recalculateGroupBoundsForWindowResize } from '#schema/canvas/layout/group-frames'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import type { GeneratedScript } from '#schema/production/generated-script'
import type { CanvasEditor } from '../editor/canvas-editor'

/**
 * Changes a node as it is at that moment. Without a commit of the caller's, the change is an undo step of the user's; the start
 * of a generation takes `unrecordedUserCanvasCommit`. False when the change was refused or the node is gone.
 */
export interface NodeUpdates {
  /** An updater that answers the node itself changes nothing. */
  updateWindow: (windowId: string, update: NodeUpdater, commit?: CanvasHistoryCommit) => boolean
  /** Changes of the same fields that follow each other are one undo step. */
  updateWindowData: (windowId: string, patch: JsonRecord, commit?: CanvasHistoryCommit) => boolean
  /** Where an image generation stands, also that of a world asset. */
  updateImageGenerationTaskData: (windowId: string, patch: JsonRecord, commit?: CanvasHistoryCommit) => boolean
  updateScriptNodeScript: (windowId: string, script: GeneratedScript, patch?: JsonRecord, commit?: CanvasHistoryCommit) => boolean

  // For what the program finds out or does by itself. Accepted also while the workspace folder takes no changes.
  updateWindowWithoutHistory: (windowId: string, update: NodeUpdater) => boolean
  updateWindowDataWithoutHistory: (windowId: string, patch: JsonRecord) => boolean
  /** Patches by node, in one change of the document. None may change the size of its node. */
  updateManyWindowDataWithoutHistory: (patches: ReadonlyMap<string, JsonRecord>) => boolean
  updateScriptNodeScriptWithoutHistory: (windowId: string, script: GeneratedScript, patch?: JsonRecord) => boolean
}

export type NodeUpdater = (window: CanvasWindow) => CanvasWindow

export function createNodeUpdates(editor: CanvasEditor): NodeUpdates {
  const { documentRef } = editor

  function updateWindow(windowId: string, update: NodeUpdater, commit = recordedCanvasHistoryCommit('node.update')) {
    const document = documentRef.current
    const window = document.windows.find(({ id }) => id === windowId)
    const next = window && update(window)
    if (!next || next === window) return next !== undefined
    const windows = document.windows.map((known) => (known === window ? next : known))
    const isResized = next.width !== window.width || next.height !== window.height
    const groups = isResized
      ? recalculateGroupBoundsForWindowResize(document.groups, windows, windowId, new Date().toISOString())
      : document.groups
    return editor.saveDocument({ ...document, windows, groups }, commit)
  }

  function updateWindowData(windowId: string, patch: JsonRecord, commit = createDataCommit(windowId, patch)) {
    return updateWindow(windowId, (window) => patchData(window, patch), commit)
  }

  function updateScriptNodeScript(
    windowId: string,
    script: GeneratedScript,
    patch: JsonRecord = {},
    commit = recordedCanvasHistoryCommit('script.update'),
  ) {
    const document = documentRef.current
    if (!document.windows.some(({ id, type }) => id === windowId && type === 'script')) return false
    const updatedAt = new Date().toISOString()
    const windows = document.windows.map((window) =>
      window.id === windowId ? { ...window, data: { ...window.data, ...patch, script }, updatedAt } : window,
    )
    return editor.saveDocument({ ...document, windows, updatedAt }, commit)
  }

  const unrecorded = ignoredCanvasHistoryCommit('system.unspecified')
  return {
    updateWindow,
    updateWindowData,
    updateImageGenerationTaskData(windowId, patch, commit = GENERATION_STATE) {
      return updateWindow(windowId, (window) => patchImageGeneration(window, patch), commit)
    },
    updateScriptNodeScript,
    updateWindowWithoutHistory: (windowId, update) => updateWindow(windowId, update, unrecorded),
    updateWindowDataWithoutHistory: (windowId, patch) => updateWindowData(windowId, patch, unrecorded),
    updateManyWindowDataWithoutHistory(patches) {
      const document = documentRef.current
      const windows = document.windows.map((window) => {
        const patch = patches.get(window.id)
        return patch ? patchData(window, patch) : window
      })
      return (
        windows.every((window, index) => window === document.windows[index]) || editor.saveDocument({ ...document, windows }, unrecorded)
      )
    },
    updateScriptNodeScriptWithoutHistory: (windowId, script, patch) => updateScriptNodeScript(windowId, script, patch, unrecorded),
  }
}

const GENERATION_STATE = ignoredCanvasHistoryCommit('generation.image-state')

function createDataCommit(windowId: string, patch: JsonRecord): CanvasHistoryCommit {
  const mergeKey = `node:${windowId}:data:${Object.keys(patch).toSorted().join(',')}`
  // Who writes a text can go back in it without leaving it.
  return recordedCanvasHistoryCommit('node.data', { mergeKey, ...('text' in patch && { screen: windowId }) })
}

function patchData(window: CanvasWindow, patch: JsonRecord): CanvasWindow {
  const data = { ...window.data, ...patch }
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
