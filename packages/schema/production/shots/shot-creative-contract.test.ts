import { expect, test } from 'vitest'
import { composeShotCreativeContract } from './shot-creative-contract'
import { SHOT_MODULE_FIELD_OWNERSHIP, type ShotModulePlanEntry, validateShotModulePlanEntries } from './shot-module-plan'
import { calculateShotTakeQualityScore } from './shot-take-quality'

const plan: ShotModulePlanEntry[] = SHOT_MODULE_FIELD_OWNERSHIP.slice(0, 8).map(({ moduleId, fields }) => ({
  moduleId,
  reason: 'Its part of the shot.',
  fields: [...fields],
}))

const values: Record<string, unknown> = {
  narrativeJob: ' She finds the letter. ',
  feltIntent: 'Dread',
  startState: 'Standing at the door',
  endState: 'Letter in hand',
  transition: { incoming: { type: 'cut', motif: ' ' }, outgoing: { type: 'match_cut', motif: 'paper' } },
  dependency: 'independent',
  referencePolicy: { characterRefs: [{ id: 'character_1', revision: 3 }] },
  actionChain: ['enters', ' stops ', 'picks up the letter'],
  camera: { motion: 'push in' },
  lighting: { key: 'window' },
  audioPolicy: { speech: false, ambience: true, foley: true, music: 'none' },
  promptDraft: 'draft',
  finalPrompt: 'final',
}
const compose = (changes: Record<string, unknown>) => {
  const given = { ...values, ...changes }
  const contributions = plan.map(({ moduleId, fields }) => ({
    moduleId,
    values: Object.fromEntries(fields.flatMap((field) => (given[field] === undefined ? [] : [[field, given[field]]]))),
  }))
  return composeShotCreativeContract(plan, contributions)
}

const invalidPlans = [
  { entries: [], error: 'Shot module plan requires at least one module.' },
  { entries: plan.slice(0, 7), error: 'Shot module plan is incomplete; missing field owners: finalPrompt.' },
  {
    entries: [...plan, { moduleId: 'tovan-repair-shot', reason: 'x', fields: ['camera'] }],
    error: 'Shot field camera has conflicting owners: tovan-cinematography and tovan-repair-shot.',
  },
  {
    entries: [{ moduleId: 'tovan-repair-shot', reason: 'x', fields: ['camera', 'lighting'] }],
    error: 'Repair module may own exactly one changed field per controlled repair.',
  },
  {
    entries: [{ moduleId: 'tovan-cinematography', reason: 'x', fields: ['finalPrompt'] }],
    error: 'Shot module tovan-cinematography cannot own field finalPrompt.',
  },
  {
    entries: [{ moduleId: 'tovan-cinematography', reason: ' ', fields: ['camera'] }],
    error: 'Shot module tovan-cinematography requires a reason.',
  },
]
for (const { entries, error } of invalidPlans) {
  test(`a plan is refused: ${error}`, () => expect(() => validateShotModulePlanEntries(entries)).toThrow(new Error(error)))
}

test('the contributions become a contract and a patch that clears an absent dialogue and keeps the duration', () => {
  const { contract, shotPatch } = compose({ dialogue: null })
  expect(contract).toStrictEqual({
    ...values,
    narrativeJob: 'She finds the letter.',
    referencePolicy: { characterRefs: [{ id: 'character_1', revision: 3 }], propRefs: [] },
    actionChain: ['enters', 'stops', 'picks up the letter'],
    transition: { incoming: { type: 'cut' }, outgoing: { type: 'match_cut', motif: 'paper' } },
  })
  expect(shotPatch).toStrictEqual({
    prompt: 'final',
    dialogue: null,
    camera: values.camera,
    emotion: 'Dread',
    referencePolicy: contract.referencePolicy,
    generationContract: {
      audio: values.audioPolicy,
      continuity: { incomingState: 'Standing at the door', outgoingState: 'Letter in hand' },
      transition: contract.transition,
      dependency: 'independent',
    },
  })
})

const invalidValues = [
  { changes: { actionChain: ['a', 'b'] }, error: 'Shot field actionChain requires at least 3 ordered steps.' },
  {
    changes: { audioPolicy: { speech: true, ambience: true, foley: true, music: 'ambient' } },
    error: 'Shot audioPolicy.music must be none, native, or global_post.',
  },
  {
    changes: { audioPolicy: { speech: true, ambience: true, foley: 'yes', music: 'none' } },
    error: 'Shot audioPolicy requires boolean speech, ambience, and foley values.',
  },
  { changes: { camera: undefined }, error: 'Shot contract composition is incomplete; missing values: camera.' },
  { changes: { camera: null }, error: 'Shot field camera must be an object.' },
  {
    changes: { transition: { incoming: { type: 'cut' }, outgoing: { type: 'wipe' } } },
    error: 'Shot transition.outgoing.type is invalid.',
  },
  { changes: { referencePolicy: { propRefs: ['prop_1'] } }, error: 'Shot field referencePolicy.propRefs must be an object.' },
]
for (const { changes, error } of invalidValues) {
  test(`a contribution is refused: ${error}`, () => expect(() => compose(changes)).toThrow(new Error(error)))
}

test('a module writes no field that the plan gave to another', () => {
  const contributions = [{ moduleId: 'tovan-cinematography', values: { finalPrompt: 'x' } }]
  expect(() => composeShotCreativeContract(plan, contributions)).toThrow(
    'Shot module tovan-cinematography attempted to overwrite unowned field finalPrompt.',
  )
})

test('the take score weighs six dimensions alike and refuses a missing one', () => {
  const scores = { identityConsistency: 5, actionCompletion: 4, cameraIntent: 4, continuity: 3, audioDialogue: 5, styleCoherence: 4 }
  expect(calculateShotTakeQualityScore(scores)).toBe(83.33)
  expect(() => calculateShotTakeQualityScore({ ...scores, continuity: 5.5 })).toThrow('score continuity must be between 0 and 5.')
  expect(() => calculateShotTakeQualityScore({})).toThrow('score identityConsistency must be between 0 and 5.')
})
