import { type JsonRecord, toList, toRecord } from '../record-reading'

/** Whether something is being made for a node right now. */
export function isCanvasNodeWorkflowActive(type: string, data: JsonRecord): boolean {
  switch (type) {
    case 'image-generation':
    case 'video-generation':
      return isGenerating(data.status)
    case 'world-asset':
      return isGenerating(toRecord(data.imageGeneration).status)
    case 'script':
      return isScriptWorkActive(data)
    default:
      return false
  }
}

const isGenerating = (status: unknown) => status === 'queued' || status === 'generating'

const SCRIPT_WORK = ['status', 'spreadsheetAssetAuditStatus', 'assetPreparationStatus', 'promptCompositionStatus', 'shotGroupingStatus']

function isScriptWorkActive(data: JsonRecord): boolean {
  if (data.status === 'queued' || SCRIPT_WORK.some((key) => data[key] === 'processing')) return true
  if (toRecord(data.spreadsheetImportJob).status === 'processing') return true
  const { characters, scenes, props } = toRecord(data.script)
  return [characters, scenes, props].flatMap(toList).some((asset) => isGenerating(toRecord(asset).generationStatus))
}
