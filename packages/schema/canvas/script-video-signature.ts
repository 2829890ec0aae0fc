import { isRecord, type JsonRecord, toList, toRecord, toText } from '../record-reading'
import { isEqual } from '../is-equal'
import { nameSpeakersOnce } from '../prompts/script-shot-timeline'
import { hashStableValue } from './stable-hash'

/**
 * A video made from a script's shot knows what it was made from: `inputSignature` stands for the node's inputs,
 * `generationInputSignature` for those of the run that is queued or under way, `generatedInputSignature` for those of the
 * video it shows. Signatures are compared for equality only.
 */

/** Everything that changes what a generation gives. */
const INPUT_FIELDS = [
  'prompt',
  'providerPromptOverride',
  'videoOperation',
  'sourceScriptPrompt',
  'promptSource',
  'promptContext',
  'videoModel',
  'cloudModelId',
  'videoResolution',
  'cloudResolution',
  'videoDurationSeconds',
  'cloudDurationSeconds',
  'generateAudio',
  'voiceMode',
  'generationContract',
  'continuityPredecessorWindowId',
  'continuityPredecessorShotId',
  'aspectRatioId',
  'generationMode',
  'frameGenerationMode',
  'worldId',
  'referencePolicy',
  'promptMentionReferencePolicy',
  'referenceInputOrder',
  'speakingCharacterIds',
] as const
const CONTINUITY_FIELDS = ['blobHash', 'sourceVideoBlobHash', 'predecessorWindowId', 'referenceName'] as const
const MANUAL_REFERENCE_FIELDS = ['blobHash', 'mediaKind', 'label', 'fileName', 'mimeType'] as const

export function createScriptVideoInputSignatureValue(data: JsonRecord): JsonRecord {
  const { continuityIncomingReference, manualReferenceImages, manualReferenceMedia } = data
  const reduce = (references: unknown) =>
    references === undefined ? undefined : toList(references).map((reference) => pick(toRecord(reference), MANUAL_REFERENCE_FIELDS))
  return {
    ...pick(data, INPUT_FIELDS),
    continuityIncomingReference: isRecord(continuityIncomingReference) ? pick(continuityIncomingReference, CONTINUITY_FIELDS) : undefined,
    manualReferenceImages: reduce(manualReferenceImages),
    manualReferenceMedia: reduce(manualReferenceMedia),
  }
}

export function createScriptVideoInputSignature(data: JsonRecord): string {
  return hashStableValue(createScriptVideoInputSignatureValue(data))
}

/**
 * Keeps the old signature while nothing that matters has changed: an empty list and a missing one mean the same, and so do
 * the prompts of earlier versions, which named some speakers twice.
 */
export function resolveScriptVideoInputSignature(previous: JsonRecord, next: JsonRecord): string {
  const meaning = (data: JsonRecord) => {
    const value = createScriptVideoInputSignatureValue(data)
    const settle = (prompt: unknown) => (typeof prompt === 'string' ? nameSpeakersOnce(prompt) : prompt)
    return normalizeScriptVideoSemanticValue({
      ...value,
      prompt: settle(value.prompt),
      sourceScriptPrompt: settle(value.sourceScriptPrompt),
    })
  }
  return isEqual(meaning(previous), meaning(next)) ? readInputSignature(previous) : createScriptVideoInputSignature(next)
}

/** The node data after a patch. A finished video whose inputs change shows as out of date from then on. */
export function applyScriptVideoInputPatch(previous: JsonRecord, patch: JsonRecord): JsonRecord {
  const next = { ...previous, ...patch }
  if (!next.sourceScriptWindowId) return next
  const inputSignature = resolveScriptVideoInputSignature(previous, next)
  const generatedInputSignature =
    next.generatedInputSignature || (previous.status === 'complete' ? readInputSignature(previous) : undefined)
  return {
    ...next,
    inputSignature,
    generationInputSignature: next.status === 'queued' ? inputSignature : next.generationInputSignature,
    generatedInputSignature,
  }
}

/** Whether a finished video no longer matches its inputs. */
export function isStaleVideo({ status, inputSignature, generatedInputSignature }: JsonRecord): boolean {
  return status === 'complete' && Boolean(inputSignature && generatedInputSignature) && inputSignature !== generatedInputSignature
}

/** The value without empty members; nothing for one that has only those. */
export function normalizeScriptVideoSemanticValue(value: unknown): unknown {
  if (value === null || value === undefined) return undefined
  if (Array.isArray(value)) {
    const items = value.map(normalizeScriptVideoSemanticValue).filter((item) => item !== undefined)
    return items.length > 0 ? items : undefined
  }
  if (!isRecord(value)) return value
  const members = Object.entries(value)
    .map(([key, member]) => [key, normalizeScriptVideoSemanticValue(member)] as const)
    .filter(([, member]) => member !== undefined)
  return members.length > 0 ? Object.fromEntries(members) : undefined
}

function readInputSignature(data: JsonRecord): string {
  return toText(data.inputSignature) || createScriptVideoInputSignature(data)
}

function pick(record: JsonRecord, keys: readonly string[]): JsonRecord {
  return Object.fromEntries(keys.map((key) => [key, record[key]]))
}
