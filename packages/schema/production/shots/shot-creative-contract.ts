import type { JsonRecord } from '../../record-reading'
import type { ReferencePolicy } from '../reference-policy'
import {
  optionalDuration,
  optionalObject,
  optionalText,
  requiredAudioPolicy,
  requiredDependency,
  requiredNonEmptyObject,
  requiredReferencePolicy,
  requiredStringArray,
  requiredText,
  requiredTransition,
} from './shot-creative-fields'
import type { ShotGenerationContract } from './shot-generation-contract'
import {
  REQUIRED_COMPOSITION_FIELDS,
  SHOT_CREATIVE_CONTRACT_FIELDS,
  type ShotCreativeContract,
  type ShotModuleContribution,
  type ShotModulePlanEntry,
  validateShotModulePlanEntries,
} from './shot-module-plan'

const MINIMUM_ACTION_STEPS = 3

/** The fields of a production shot that a composed contract writes. */
export interface ShotCreativePatch {
  prompt: string
  /** Null clears the shot's dialogue. */
  dialogue: string | null
  camera: JsonRecord
  emotion: string
  durationSeconds?: number
  referencePolicy: ReferencePolicy
  generationContract: ShotGenerationContract
}

/** Merges what the planned modules contributed. Throws on the first rule that a contribution breaks. */
export function composeShotCreativeContract(
  entries: readonly ShotModulePlanEntry[],
  contributions: readonly ShotModuleContribution[],
): { contract: ShotCreativeContract; shotPatch: ShotCreativePatch } {
  validateShotModulePlanEntries(entries)
  const contract = createContract(collectValues(entries, contributions))
  return { contract, shotPatch: createShotPatch(contract) }
}

function collectValues(entries: readonly ShotModulePlanEntry[], contributions: readonly ShotModuleContribution[]): JsonRecord {
  const values = new Map<string, unknown>()
  const contributed = new Set<string>()
  for (const { moduleId, values: given } of contributions) {
    if (contributed.has(moduleId)) throw new Error(`Duplicate contribution from Shot module ${moduleId}.`)
    contributed.add(moduleId)
    const entry = entries.find((planned) => planned.moduleId === moduleId)
    if (!entry) throw new Error(`Unplanned Shot module contribution: ${moduleId}.`)
    for (const [field, value] of Object.entries(given)) {
      if (!SHOT_CREATIVE_CONTRACT_FIELDS.some((known) => known === field)) {
        throw new Error(`Unknown Shot creative contract field: ${field}.`)
      }
      if (!entry.fields.includes(field)) {
        throw new Error(`Shot module ${moduleId} attempted to overwrite unowned field ${field}.`)
      }
      values.set(field, value)
    }
  }
  const missing = REQUIRED_COMPOSITION_FIELDS.filter((field) => !values.has(field))
  if (missing.length > 0) throw new Error(`Shot contract composition is incomplete; missing values: ${missing.join(', ')}.`)
  return Object.fromEntries(values)
}

function createContract(values: JsonRecord): ShotCreativeContract {
  const intent = {
    narrativeJob: requiredText(values.narrativeJob, 'narrativeJob'),
    feltIntent: requiredText(values.feltIntent, 'feltIntent'),
    startState: requiredText(values.startState, 'startState'),
    endState: requiredText(values.endState, 'endState'),
    referencePolicy: requiredReferencePolicy(values.referencePolicy),
  }
  const staging = {
    actionChain: requiredStringArray(values.actionChain, 'actionChain', MINIMUM_ACTION_STEPS),
    camera: requiredNonEmptyObject(values.camera, 'camera'),
    lighting: requiredNonEmptyObject(values.lighting, 'lighting'),
    audioPolicy: requiredAudioPolicy(values.audioPolicy),
  }
  const joins = { transition: requiredTransition(values.transition), dependency: requiredDependency(values.dependency) }
  const prompts = {
    promptDraft: requiredText(values.promptDraft, 'promptDraft'),
    finalPrompt: requiredText(values.finalPrompt, 'finalPrompt'),
  }
  const dialogue = optionalText(values.dialogue, 'dialogue')
  const durationSeconds = optionalDuration(values.durationSeconds)
  const characterDirection = optionalObject(values.characterDirection, 'characterDirection')
  const styleDirection = optionalObject(values.styleDirection, 'styleDirection')
  const vfx = optionalObject(values.vfx, 'vfx')
  return {
    ...intent,
    ...(characterDirection && { characterDirection }),
    ...(styleDirection && { styleDirection }),
    ...staging,
    ...(dialogue && { dialogue }),
    ...(vfx && { vfx }),
    ...joins,
    ...prompts,
    ...(durationSeconds && { durationSeconds }),
  }
}

function createShotPatch(contract: ShotCreativeContract): ShotCreativePatch {
  const { durationSeconds } = contract
  return {
    prompt: contract.finalPrompt,
    dialogue: contract.dialogue ?? null,
    camera: contract.camera,
    emotion: contract.feltIntent,
    ...(durationSeconds && { durationSeconds }),
    referencePolicy: contract.referencePolicy,
    generationContract: {
      audio: contract.audioPolicy,
      continuity: { incomingState: contract.startState, outgoingState: contract.endState },
      transition: contract.transition,
      dependency: contract.dependency,
    },
  }
}
