import { isOneOf, isRecord, type JsonRecord, toList, toText } from '../../record-reading'
import { normalizeReferencePolicy, type ReferencePolicy } from '../reference-policy'
import {
  SHOT_GENERATION_DEPENDENCY_MODES,
  SHOT_MUSIC_MODES,
  SHOT_TRANSITION_TYPES,
  type ShotAudioPolicy,
  type ShotGenerationContract,
  type ShotTransitionBoundary,
  transitionBoundaryToJson,
} from './shot-generation-contract'

/** Checks of what a creative module contributed. The agent that wrote it reads the errors, so they name the field. */

export function requiredText(value: unknown, field: string): string {
  const text = toText(value)
  if (text === '') throw new Error(`Shot field ${field} must be non-empty text.`)
  return text
}

function requiredObject(value: unknown, field: string): JsonRecord {
  if (!isRecord(value)) throw new Error(`Shot field ${field} must be an object.`)
  return value
}

export function requiredNonEmptyObject(value: unknown, field: string): JsonRecord {
  const record = requiredObject(value, field)
  if (Object.keys(record).length === 0) throw new Error(`Shot field ${field} must not be empty.`)
  return record
}

export function requiredStringArray(value: unknown, field: string, minimum: number): string[] {
  if (!Array.isArray(value)) throw new Error(`Shot field ${field} must be an array.`)
  const texts = value.map(toText)
  if (texts.includes('')) throw new Error(`Shot field ${field} must contain non-empty text.`)
  if (texts.length < minimum) throw new Error(`Shot field ${field} requires at least ${minimum} ordered steps.`)
  return texts
}

export function requiredReferencePolicy(value: unknown): ReferencePolicy {
  const policy = requiredObject(value, 'referencePolicy')
  validateReferencePolicy(policy)
  return normalizeReferencePolicy(policy)
}

export function requiredAudioPolicy(value: unknown): ShotAudioPolicy {
  const { speech, ambience, foley, music } = requiredObject(value, 'audioPolicy')
  if (typeof speech !== 'boolean' || typeof ambience !== 'boolean' || typeof foley !== 'boolean') {
    throw new Error('Shot audioPolicy requires boolean speech, ambience, and foley values.')
  }
  const mode = toText(music)
  if (!isOneOf(SHOT_MUSIC_MODES, mode)) throw new Error('Shot audioPolicy.music must be none, native, or global_post.')
  return { speech, ambience, foley, music: mode }
}

export function requiredTransition(value: unknown): ShotGenerationContract['transition'] {
  const { incoming, outgoing } = requiredObject(value, 'transition')
  return { incoming: transitionBoundary(incoming, 'incoming'), outgoing: transitionBoundary(outgoing, 'outgoing') }
}

function transitionBoundary(value: unknown, boundary: 'incoming' | 'outgoing'): ShotTransitionBoundary {
  const field = `transition.${boundary}`
  const record = requiredObject(value, field)
  const type = toText(record.type)
  if (!isOneOf(SHOT_TRANSITION_TYPES, type)) throw new Error(`Shot ${field}.type is invalid.`)
  const motif = optionalText(record.motif, `${field}.motif`)
  const anchorId = optionalText(record.anchorId, `${field}.anchorId`)
  return transitionBoundaryToJson({ type, motif, anchorId })
}

export function requiredDependency(value: unknown): ShotGenerationContract['dependency'] {
  const mode = toText(value)
  if (isOneOf(SHOT_GENERATION_DEPENDENCY_MODES, mode)) return mode
  throw new Error(`Shot field dependency must be one of ${SHOT_GENERATION_DEPENDENCY_MODES.join(', ')}.`)
}

export function optionalText(value: unknown, field: string): string | undefined {
  if (!isGiven(value)) return undefined
  if (typeof value !== 'string') throw new Error(`Shot field ${field} must be text when given.`)
  return value.trim() || undefined
}

export function optionalObject(value: unknown, field: string): JsonRecord | undefined {
  return isGiven(value) ? requiredObject(value, field) : undefined
}

export function optionalDuration(value: unknown): number | undefined {
  if (!isGiven(value)) return undefined
  if (typeof value === 'number' && Number.isFinite(value) && value > 0) return value
  throw new Error('Shot field durationSeconds must be a positive number when given.')
}

/** An agent's policy is refused where the tolerant reader would silently drop what it asked for. */
function validateReferencePolicy(policy: JsonRecord): void {
  for (const field of ['characterRefs', 'propRefs']) {
    if (!isGiven(policy[field])) continue
    if (!Array.isArray(policy[field])) throw new Error(`Shot field referencePolicy.${field} must be an array.`)
    for (const reference of toList(policy[field])) validateRevisionRef(reference, field)
  }
  for (const field of ['sceneRef', 'voiceProfileRef']) {
    if (isGiven(policy[field])) validateRevisionRef(policy[field], field)
  }
}

function validateRevisionRef(value: unknown, field: string): void {
  const { id, revision } = requiredObject(value, `referencePolicy.${field}`)
  requiredText(id, `referencePolicy.${field}.id`)
  if (isGiven(revision) && !(Number.isSafeInteger(revision) && Number(revision) > 0)) {
    throw new Error(`Shot field referencePolicy.${field}.revision must be a positive whole number when given.`)
  }
}

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null
}
