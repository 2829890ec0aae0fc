/*
 * Shows how loosely shaped stored values become a complete contract or none at all. The table runs
 * the normalizer on empty, null, misspelt and older input, with expectations built on the default
 * contract. The last test covers the switch for native speech.
 */
import { expect, test } from 'vitest'
import {
  createDefaultShotGenerationContract,
  isShotNativeSpeechEnabled,
  normalizeShotGenerationContract,
  type ShotGenerationContractDefaults,
} from './shot-generation-contract'

/**
 * Made without options, so speech is on and music is `none`; rows that pass options spell out the
 * audio part where it differs.
 */
const defaults = createDefaultShotGenerationContract()
const cases: { name: string; value: unknown; options?: ShotGenerationContractDefaults; expected: unknown }[] = [
  { name: 'an empty object is no contract', value: {}, expected: undefined },
  { name: 'a list is no contract', value: [{ audio: {} }], expected: undefined },
  {
    name: 'a key that holds null makes a default contract',
    value: { audio: null },
    options: { hasSpeech: false, music: 'global_post' },
    expected: { ...defaults, audio: { speech: false, ambience: true, foley: true, music: 'global_post' } },
  },
  { name: 'snake_case keys count', value: { dependency_mode: 'sequential' }, expected: { ...defaults, dependency: 'sequential' } },
  {
    name: 'a wrong value hides a valid one under a later key',
    value: { dependency: 'Sequential', dependencyMode: 'sequential' },
    expected: defaults,
  },
  {
    name: 'only a boolean speaks for the clip, and it wins over the caller',
    value: { audio: { speech: true, ambience: 'false', music: ' native ' } },
    options: { hasSpeech: false },
    expected: { ...defaults, audio: { speech: true, ambience: true, foley: true, music: 'native' } },
  },
  {
    name: 'older boundaries and states are read',
    value: {
      continuity: { incoming_state: ' ', continuity_in: ' seated ' },
      transition: { transition_in: { type: ' dissolve ', motif: ' ', anchor_id: 'A1' } },
    },
    expected: {
      ...defaults,
      continuity: { incomingState: 'seated', outgoingState: '' },
      transition: { incoming: { type: 'dissolve', anchorId: 'A1' }, outgoing: { type: 'cut' } },
    },
  },
]
for (const { name, value, options, expected } of cases) {
  // `toStrictEqual` tells an absent key from one that holds `undefined`, so this also proves that
  // an empty motif or anchor id is left out.
  test(name, () => expect(normalizeShotGenerationContract(value, options)).toStrictEqual(expected))
}

test('native speech needs the audio switch and a contract that does not forbid it', () => {
  // The three results below cover a missing contract, which allows speech, a contract with speech
  // off, and a missing switch, which counts as off.
  const silent = createDefaultShotGenerationContract({ hasSpeech: false })
  expect([
    isShotNativeSpeechEnabled(true, undefined),
    isShotNativeSpeechEnabled(true, silent),
    isShotNativeSpeechEnabled(undefined, defaults),
  ]).toEqual([true, false, false])
})
