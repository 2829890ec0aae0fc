import {
  type PromptRunSearch,
  VIDEO_PROMPT_BILLING_PURPOSES,
  VIDEO_PROMPT_OPTIMIZATION_MODES,
  type VideoPromptBillingBatch,
  type VideoPromptOptimizationRequest,
} from '#schema/generation/text-requests'
import { isGeneratedScript } from '#schema/production/generated-script'
import { optionalBoolean, requireArray, requireRecord, requireString } from '../../store'
import {
  lenientText,
  optionalChoice,
  optionalFinite,
  optionalList,
  optionalRecord,
  optionalText,
  pricedRequestFields,
  requirePositiveInteger,
} from './field-readers'
import { shotFields } from './shot-inputs'

export function optimizeVideoPromptInput(value: unknown): VideoPromptOptimizationRequest {
  const input = requireRecord(value, 'Optimize video prompt input')
  const resume = optionalBoolean(input.resume, 'Resume prompt generation')
  const runId = optionalText(input.runId, 'Prompt generation run id')
  if (resume && !runId) throw new Error('Resuming prompt generation requires a run id.')
  const billingPurpose = optionalChoice(VIDEO_PROMPT_BILLING_PURPOSES, input.billingPurpose, 'Video prompt billing purpose')
  const billingBatch = optionalVideoPromptBillingBatch(input.billingBatch)
  const isBatch = billingPurpose === 'script_prompt_batch'
  if (isBatch && !billingBatch) throw new Error('Batch video prompt billing requires batch metadata.')
  if (!isBatch && billingBatch) throw new Error('Video prompt billing batch metadata requires batch billing purpose.')
  return {
    prompt: resume ? '' : requireString(input.prompt, 'Video prompt'),
    runId,
    resume,
    ...pricedRequestFields(input),
    modelId: optionalText(input.modelId, 'Text model id'),
    optimizationMode: optionalChoice(VIDEO_PROMPT_OPTIMIZATION_MODES, input.optimizationMode, 'Video prompt optimization mode'),
    billingPurpose,
    billingBatch,
    ...shotFields(input),
    sourceInstruction: lenientText(input.sourceInstruction),
    sourceText: lenientText(input.sourceText),
    sourceScript: optionalSourceScript(input.sourceScript),
    sourceScriptShotId: optionalText(input.sourceScriptShotId, 'Source script shot id'),
    sourceScriptShotIndex: optionalFinite(input.sourceScriptShotIndex, 'Source script shot index'),
    references: optionalList(input.references, 'Video prompt references', promptReference),
  }
}

export function promptRunSearch(value: unknown): PromptRunSearch {
  const input = requireRecord(value, 'Search for prompt runs')
  return {
    sourceScript: optionalSourceScript(input.sourceScript),
    shotIds: requireArray(input.shotIds, 'Shot ids are required.').map((id, index) => requireString(id, `Shot id ${index + 1}`)),
    modelId: optionalText(input.modelId, 'Text model id'),
    promptContext: shotFields(input).promptContext,
  }
}

/** An object that is no script tells nothing about the shot. */
function optionalSourceScript(value: unknown) {
  const script: unknown = optionalRecord(value, 'Source script')
  return isGeneratedScript(script) ? script : undefined
}

function optionalVideoPromptBillingBatch(value: unknown): VideoPromptBillingBatch | undefined {
  const batch = optionalRecord(value, 'Video prompt billing batch')
  if (!batch) return undefined
  return {
    itemCount: requirePositiveInteger(batch.itemCount, 'Video prompt billing batch item count'),
    id: requireString(batch.id, 'Video prompt billing batch id'),
    itemId: requireString(batch.itemId, 'Video prompt billing batch item id'),
  }
}

function promptReference(value: unknown) {
  const reference = requireRecord(value, 'Video prompt reference')
  return {
    kind: requireString(reference.kind, 'Video prompt reference kind'),
    name: requireString(reference.name, 'Video prompt reference name'),
    instruction: optionalText(reference.instruction, 'Video prompt reference instruction'),
  }
}
