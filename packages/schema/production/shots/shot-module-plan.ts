import { type JsonRecord, toText } from '../../record-reading'
import type { ReferencePolicy } from '../reference-policy'
import type { ShotAudioPolicy, ShotGenerationContract } from './shot-generation-contract'

/** How a production shot is directed: each field is written by exactly one creative module. */
export interface ShotCreativeContract {
  /** The one visible dramatic change that the shot performs. */
  narrativeJob: string
  /** How the audience experiences that change. */
  feltIntent: string
  startState: string
  endState: string
  referencePolicy: ReferencePolicy
  characterDirection?: JsonRecord
  styleDirection?: JsonRecord
  actionChain: string[]
  camera: JsonRecord
  lighting: JsonRecord
  audioPolicy: ShotAudioPolicy
  dialogue?: string
  vfx?: JsonRecord
  transition: ShotGenerationContract['transition']
  dependency: ShotGenerationContract['dependency']
  promptDraft: string
  finalPrompt: string
  durationSeconds?: number
}

export type ShotCreativeContractField = keyof ShotCreativeContract

export interface ShotModulePlanEntry {
  moduleId: string
  reason: string
  fields: string[]
}

export interface ShotModuleContribution {
  moduleId: string
  values: JsonRecord
}

export const SHOT_CREATIVE_CONTRACT_FIELDS: readonly ShotCreativeContractField[] = [
  'narrativeJob',
  'feltIntent',
  'startState',
  'endState',
  'referencePolicy',
  'characterDirection',
  'styleDirection',
  'actionChain',
  'camera',
  'lighting',
  'audioPolicy',
  'dialogue',
  'vfx',
  'transition',
  'dependency',
  'promptDraft',
  'finalPrompt',
  'durationSeconds',
]

const OPTIONAL_FIELDS: readonly ShotCreativeContractField[] = ['characterDirection', 'styleDirection', 'dialogue', 'vfx', 'durationSeconds']
export const REQUIRED_COMPOSITION_FIELDS = SHOT_CREATIVE_CONTRACT_FIELDS.filter((field) => !OPTIONAL_FIELDS.includes(field))

const REPAIR_MODULE_ID = 'tovan-repair-shot'

/** The active modules and the fields that a plan may give them. */
export const SHOT_MODULE_FIELD_OWNERSHIP: readonly { moduleId: string; fields: readonly ShotCreativeContractField[] }[] = [
  { moduleId: 'tovan-shot-intent', fields: ['narrativeJob', 'feltIntent'] },
  { moduleId: 'tovan-continuity-design', fields: ['startState', 'endState', 'transition', 'dependency', 'durationSeconds'] },
  { moduleId: 'tovan-reference-direction', fields: ['referencePolicy', 'characterDirection', 'styleDirection'] },
  { moduleId: 'tovan-performance-motion', fields: ['actionChain', 'vfx'] },
  { moduleId: 'tovan-cinematography', fields: ['camera', 'lighting'] },
  { moduleId: 'tovan-sound-dialogue', fields: ['audioPolicy', 'dialogue'] },
  { moduleId: 'tovan-prompt-compiler', fields: ['promptDraft'] },
  { moduleId: 'tovan-prompt-quality', fields: ['finalPrompt'] },
  { moduleId: REPAIR_MODULE_ID, fields: SHOT_CREATIVE_CONTRACT_FIELDS },
]

/** Throws on the first rule that the plan breaks. */
export function validateShotModulePlanEntries(entries: readonly ShotModulePlanEntry[]): void {
  if (entries.length === 0) throw new Error('Shot module plan requires at least one module.')
  const planned = new Set<string>()
  const owners = new Map<string, string>()
  for (const { moduleId, reason, fields } of entries) {
    const allowedFields: readonly string[] | undefined = SHOT_MODULE_FIELD_OWNERSHIP.find((module) => module.moduleId === moduleId)?.fields
    if (!allowedFields) throw new Error(`Unknown active Shot module: ${moduleId}.`)
    if (planned.has(moduleId)) throw new Error(`Duplicate Shot module: ${moduleId}.`)
    planned.add(moduleId)
    if (toText(reason) === '') throw new Error(`Shot module ${moduleId} requires a reason.`)
    if (new Set(fields).size < fields.length) throw new Error(`Shot module ${moduleId} contains duplicate field assignments.`)
    if (moduleId === REPAIR_MODULE_ID && fields.length > 1) {
      throw new Error('Repair module may own exactly one changed field per controlled repair.')
    }
    for (const field of fields) {
      if (!allowedFields.includes(field)) throw new Error(`Shot module ${moduleId} cannot own field ${field}.`)
      const owner = owners.get(field)
      if (owner) throw new Error(`Shot field ${field} has conflicting owners: ${owner} and ${moduleId}.`)
      owners.set(field, moduleId)
    }
  }
  const missing = REQUIRED_COMPOSITION_FIELDS.filter((field) => !owners.has(field))
  if (missing.length > 0) throw new Error(`Shot module plan is incomplete; missing field owners: ${missing.join(', ')}.`)
}
