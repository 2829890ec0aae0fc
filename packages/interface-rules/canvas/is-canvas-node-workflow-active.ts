import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'

/** Whether something is being made for a node right now. */
export function isCanvasNodeWorkflowActive(type: string, data: JsonRecord): boolean {
  switch (type) {
    case 'image-generation':
    case 'video-generation':
      return isGenerating(data.status)
    case 'world-asset':
      return isGenerating(toRecord(data.imageGeneration).status)
    case 'script':
      return isScriptNodeWorkflowActive(data)
    default:
      return false
  }
}

const isGenerating = (status: unknown) => status === 'queued' || status === 'generating'

function isScriptNodeWorkflowActive(data: JsonRecord): boolean {
  const statuses = [data.promptCompositionStatus, data.shotGroupingStatus]
  return isScriptNodeGenerationActive(data) || isScriptAssetWorkflowActive(data) || statuses.includes('processing')
}

/** A caller that knows whether a preparation runs in this page says so, and the stored status then doesn't count. */
export function isScriptAssetWorkflowActive(data: JsonRecord, preparationRunActive?: boolean): boolean {
  if (data.spreadsheetAssetAuditStatus === 'processing') return true
  if (preparationRunActive ?? data.assetPreparationStatus === 'processing') return true
  const { characters, scenes, props } = toRecord(data.script)
  return [characters, scenes, props].flatMap(toList).some((asset) => isGenerating(toRecord(asset).generationStatus))
}

/** The script itself is being written or imported. */
export function isScriptNodeGenerationActive({ status, spreadsheetImportJob }: JsonRecord): boolean {
  return status === 'queued' || status === 'processing' || toRecord(spreadsheetImportJob).status === 'processing'
}

/** The rows of a node's first script are there some time before it is finished. */
export function hasFinishedScript(data: JsonRecord): boolean {
  return data.script !== undefined && (data.generatedAt !== undefined || !isScriptNodeGenerationActive(data))
}

export function canGenerateScriptNode(data: JsonRecord, sourceRefs: readonly { text?: string | undefined }[]): boolean {
  if (isScriptNodeGenerationActive(data) || data.promptCompositionStatus === 'processing') return false
  return [data.prompt, ...sourceRefs.map(({ text }) => text)].some((text) => toText(text) !== '')
}
