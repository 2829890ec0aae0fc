import { withoutReplacedWork } from '#schema/canvas/replaced-work/index'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { copyJsonValue } from '#interface-rules/canvas/copy-json-value'
import { hasGeneratedMediaResult } from '#schema/canvas/media-node'
import { isStoryboardGuideBoard } from '#schema/canvas/script-shots'
import { normalizeDirectorStageData } from '#schema/production/director-stage/director-stage'
import { duplicateDirectorStageData } from '#schema/production/director-stage/director-stage-editing'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { isGeneratedScript } from '#schema/production/generated-script'
import { duplicateGeneratedScript, type IdMaker } from './duplicate-generated-script'
import { IMAGE_BINDINGS, RUN_FIELDS, SCRIPT_RUN_FIELDS, SCRIPT_WORK, VIDEO_BINDINGS } from './duplicate-omissions'
import { renameReferences } from './rename-references'

/**
 * What a copy of the node holds: all that the user made, also finished pictures and films, but no running work, no place in
 * somebody else's production, and ids of its own.
 */
export function duplicateCanvasNodeData({ type, data: source }: Pick<CanvasWindow, 'type' | 'data'>, createId: IdMaker): JsonRecord {
  const data = copyJsonValue(withoutReplacedWork(source))
  switch (type) {
    case 'text-editor':
      return duplicateTextEditorData(data, createId)
    case 'image-generation':
      return duplicateImageGenerationData(data, createId)
    case 'video-generation':
      // A shot's video stays one when an upload has replaced its film.
      return isExternalReference(data) && !data.sourceScriptWindowId && !data.shotId ? data : duplicateVideoGenerationData(data, createId)
    case 'script':
      return duplicateScriptData(data, createId)
    case 'composition':
      return duplicateCompositionData(data, createId)
    case 'world-asset':
      return duplicateWorldAssetData(data)
    case 'director-stage':
      return { ...duplicateDirectorStageData(normalizeDirectorStageData(data), createId) }
    default:
      return data
  }
}

/** Whether the node shows a file that somebody brought in. */
export function isExternalReference(data: JsonRecord): boolean {
  return data.canvasRole === 'external_reference'
}

function duplicateTextEditorData(data: JsonRecord, createId: IdMaker): JsonRecord {
  const { extractedAssets } = data
  const copy = omit(data, ['worldDraft'])
  if (!Array.isArray(extractedAssets)) return copy
  const assets = withNewIds(extractedAssets, 'novel_asset', createId)
  return { ...copy, extractedAssets: assets.map((asset) => (isRecord(asset) ? omit(asset, ['imageWindowId', 'queuedAt']) : asset)) }
}

function duplicateImageGenerationData(data: JsonRecord, createId: IdMaker): JsonRecord {
  if (isStoryboardGuideBoard({ type: 'image-generation', data })) return duplicateGuideBoardData(data)
  const copy = duplicateManualReferences(omit(data, [...RUN_FIELDS, ...IMAGE_BINDINGS]), createId)
  const { targetAsset } = data
  return {
    ...settle('image-generation', copy),
    ...(isRecord(targetAsset) && { targetAsset: { ...omit(targetAsset, ['entityId']), attachToWorld: false } }),
  }
}

/** Boards are drawn for one shot, so the copy is an empty one. */
function duplicateGuideBoardData(data: JsonRecord): JsonRecord {
  const copy = omit(data, [
    ...RUN_FIELDS,
    ...IMAGE_BINDINGS,
    ...['imageUrl', 'imageBlobHash', 'imageMimeType', 'imageSizeBytes', 'imageWidth', 'imageHeight', 'imageAssetFilePath'],
    ...['renderedAspectRatioId', 'generationSource', 'storyboardGuideUserInstruction', 'manualReferenceImages'],
  ])
  const targetAsset = { ...omit(toRecord(data.targetAsset), ['entityId', 'name', 'description']), attachToWorld: false }
  return { ...copy, status: 'idle', prompt: '', targetAsset }
}

function duplicateVideoGenerationData(data: JsonRecord, createId: IdMaker): JsonRecord {
  return {
    ...settle('video-generation', duplicateManualReferences(omit(data, [...RUN_FIELDS, ...VIDEO_BINDINGS]), createId)),
    promptSource: 'user',
    ...(data.videoDurationSource === 'script' && { videoDurationSource: 'manual' }),
  }
}

function duplicateScriptData(data: JsonRecord, createId: IdMaker): JsonRecord {
  const script = isGeneratedScript(data.script) ? duplicateGeneratedScript(data.script, createId) : undefined
  const isComposed = script?.shots.every((shot) => shot.finalPromptStatus === 'ready' && toText(shot.finalPrompt) !== '')
  const isKept = (key: string) => !SCRIPT_RUN_FIELDS.includes(key) && !SCRIPT_WORK.test(key)
  return {
    ...Object.fromEntries(Object.entries(data).filter(([key]) => isKept(key))),
    ...(script && { script }),
    status: script ? 'succeeded' : 'idle',
    assetPreparationStatus: 'idle',
    promptCompositionStatus: isComposed ? 'succeeded' : 'idle',
  }
}

/** What was cut from the film stays out of the copy, although its videos feed both. */
function duplicateCompositionData(data: JsonRecord, createId: IdMaker): JsonRecord {
  const copy = omit(data, [
    ...['activeExportId', 'composeError', 'composedAt', 'sourceGroupIds'],
    ...['resultBlobHash', 'resultUrl', 'resultDurationSeconds', 'resultMimeType', 'resultSizeBytes'],
  ])
  return { ...copy, clips: withNewIds(toList(data.clips), 'clip', createId), status: 'idle', exportHistory: [] }
}

/** The world's picture of the asset shows on all its nodes; a generation belongs to the node where it was started. */
function duplicateWorldAssetData(data: JsonRecord): JsonRecord {
  return omit(data, ['imageGeneration', 'autoCreatedByScriptWindowId'])
}

/** Each upload gets an id of its own, also where the node refers to it. */
function duplicateManualReferences(data: JsonRecord, createId: IdMaker): JsonRecord {
  const newIds = new Map<unknown, string>()
  const copy = { ...data }
  for (const key of ['manualReferenceImages', 'manualReferenceMedia']) {
    const references = data[key]
    if (!Array.isArray(references)) continue
    copy[key] = withNewIds(references, 'image_reference', createId, (id, newId) => {
      newIds.set(`manual-reference:${toText(id)}`, `manual-reference:${newId}`)
    })
  }
  return renameReferences(copy, newIds)
}

/** With its result or without one, nobody is working on the copy. */
function settle(type: string, data: JsonRecord): JsonRecord {
  const hasResult = hasGeneratedMediaResult({ type }, data)
  return { ...(hasResult ? data : omit(data, ['renderedAspectRatioId'])), status: hasResult ? 'complete' : 'idle' }
}

function withNewIds(
  records: readonly unknown[],
  kind: string,
  createId: IdMaker,
  onRenamed?: (id: unknown, newId: string) => void,
): unknown[] {
  return records.map((record) => {
    if (!isRecord(record)) return record
    const id = createId(kind)
    onRenamed?.(record.id, id)
    return { ...record, id }
  })
}

function omit(record: JsonRecord, keys: readonly string[]): JsonRecord {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)))
}
