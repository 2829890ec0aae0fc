import { type JsonRecord, toRecord } from '../record-reading'
import { type GeneratedScript, isGeneratedScript } from '../production/generated-script'
import { syncScriptShotAssetReferences } from '../scripts/mentions/script-asset-mentions'
import { settlePromptStatuses } from '../scripts/prompt-sources/prompt-source'
import { type CanvasSize, centerSize } from './canvas-bounds'
import type { CanvasWindow } from './canvas-document'
import { recoverInterruptedComposition, type RunningExportIds } from './interrupted-composition'
import { isEqual } from '../is-equal'
import { getDefaultAspectRatioId, getMediaAspectRatioOption, getMediaAspectRatioValue } from '../generation/media-aspect-ratios'
import { fitSizeToAspectRatio, getCanvasMediaDisplaySize } from './media-display-size'
import { hasGeneratedMediaResult } from './media-node'
import {
  getDefaultMediaNodeSize,
  mediaNodeMinSize,
  WORKBENCH_AUDIO_NODE_DEFAULT_SIZE,
  WORKBENCH_SCRIPT_NODE_DEFAULT_SIZE,
  WORKBENCH_SQUARE_NODE_DEFAULT_SIZE,
  worldAssetNodeSize,
} from './node-sizes'
import { isStoryboardGuideBoard, unlessScriptIsDamaged } from './script-shots'
import { normalizeVideoVoiceSelection } from './video-voice-selection'

export interface NormalizeCanvasOptions {
  /** The composition exports that the main process is working on. All others that a document shows as running were interrupted. */
  runningExportIds?: RunningExportIds
}

/** Brings a node into the shape that its type demands. Whoever creates a node or gives it other media passes it through here. */
export function normalizeWorkbenchWindow(window: CanvasWindow, { runningExportIds }: NormalizeCanvasOptions = {}): CanvasWindow {
  switch (window.type) {
    case 'composition':
      return withData(window, recoverInterruptedComposition(toRecord(window.data), runningExportIds))
    case 'world-asset':
      return resize(window, worldAssetNodeSize)
    case 'audio':
      return resize(window, WORKBENCH_AUDIO_NODE_DEFAULT_SIZE)
    case 'director-stage':
      return resize(window, WORKBENCH_SQUARE_NODE_DEFAULT_SIZE)
    case 'script':
      return normalizeScriptNode(window)
    case 'video-generation':
      return normalizeMediaNode(withData(window, { ...window.data, ...normalizeVideoVoiceSelection(toRecord(window.data)) }))
    case 'image-generation':
      return normalizeMediaNode(window)
    default:
      return window
  }
}

/** Script nodes once bore the name of what they hold, and now that of what users do with them. */
export function normalizeProductionNodeTitle(title: string): string {
  const [, word = '', number = ''] = /^(脚本|Script|スクリプト)(\s*\d*)$/u.exec(title.trim()) ?? []
  const renamed = new Map([
    ['脚本', '制片'],
    ['Script', 'Production'],
    ['スクリプト', 'プロダクション'],
  ]).get(word)
  return renamed ? renamed + number : title
}

/** The node with other data, in the size that its media asks for. */
export function updateMediaWindow(window: CanvasWindow, data: JsonRecord): CanvasWindow {
  return normalizeWorkbenchWindow({ ...window, data, updatedAt: new Date().toISOString() })
}

function normalizeScriptNode(window: CanvasWindow): CanvasWindow {
  const stored = toRecord(window.data).script
  const update = (script: GeneratedScript) => syncScriptShotAssetReferences(settlePromptStatuses(script, script)).script
  const script = isGeneratedScript(stored) ? unlessScriptIsDamaged(stored, () => update(stored)) : stored
  const title = normalizeProductionNodeTitle(window.title)
  const { width, height } = WORKBENCH_SCRIPT_NODE_DEFAULT_SIZE
  if (title === window.title && width === window.width && height === window.height && script === stored) return window
  return { ...window, title, width, height, data: script === stored ? window.data : { ...window.data, script } }
}

function normalizeMediaNode(window: CanvasWindow): CanvasWindow {
  const data = toRecord(window.data)
  const fallbackId = getDefaultAspectRatioId(window.type)
  const known = (id: unknown) => getMediaAspectRatioOption(id)?.id
  const hasMedia = hasGeneratedMediaResult(window, data)
  const aspectRatioId = known(data.aspectRatioId) ?? fallbackId
  const shownId = (hasMedia ? known(data.renderedAspectRatioId) : undefined) ?? aspectRatioId
  const { renderedAspectRatioId: _renderedAspectRatioId, ...others } = data
  return withData(resize(window, chooseMediaNodeSize(window, data, hasMedia, shownId)), {
    ...others,
    aspectRatioId,
    ...(hasMedia && { renderedAspectRatioId: shownId }),
  })
}

function chooseMediaNodeSize(window: CanvasWindow, data: JsonRecord, hasMedia: boolean, shownId: string): CanvasSize {
  const fallbackId = getDefaultAspectRatioId(window.type)
  if (isStoryboardGuideBoard(window)) return getDefaultMediaNodeSize()
  const decoded =
    window.type === 'image-generation'
      ? getCanvasMediaDisplaySize(data.imageWidth, data.imageHeight, 'image')
      : getCanvasMediaDisplaySize(data.videoWidth, data.videoHeight, 'video')
  if (decoded) return decoded
  if (!hasMedia && (shownId === fallbackId || shownId === 'auto')) return getDefaultMediaNodeSize()
  const fitted = fitSizeToAspectRatio(window.width, window.height, getMediaAspectRatioValue(shownId, fallbackId), mediaNodeMinSize)
  // Fitting a size that fits can round it by one, and the node would creep with every opening of the canvas.
  const fits = Math.abs(fitted.width - window.width) <= 1 && Math.abs(fitted.height - window.height) <= 1
  return fits ? window : fitted
}

function resize(window: CanvasWindow, size: CanvasSize): CanvasWindow {
  return window.width === size.width && window.height === size.height ? window : { ...window, ...centerSize(window, size) }
}

function withData(window: CanvasWindow, data: JsonRecord): CanvasWindow {
  return data === window.data || isEqual(data, window.data) ? window : { ...window, data }
}
