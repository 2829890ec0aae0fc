/*
 * Tests the director bible and the director plan of a shot together. The first tests cover how a
 * bible is completed from its script and how a model's answer is read. The others follow a shot:
 * plan and generation contract are brought into agreement, a contract from an accepted take is
 * adopted, and default texts are written from the result. Frames in the plan and continuity states
 * in the contract describe the same moments, so most of these tests set one and look at the other.
 */
import { expect, test } from 'vitest'
import { type BibleSourceScript, normalizeGeneratedScriptDirectorBible, resolveGeneratedScriptDirectorBible } from './director-bible'
import {
  adoptProductionShotContract,
  defaultReferenceStrategy,
  defaultTransitionIntent,
  synchronizeGeneratedScriptShotDirectorPlan,
} from './director-plan'
import { createDefaultShotGenerationContract } from './shots/shot-generation-contract'

/**
 * Bo's visual description is blank on purpose: his summary has to take its place. No suggested
 * duration is given, which leaves the pacing plan empty.
 */
const script: BibleSourceScript = {
  title: 'Moon Harbour',
  summary: 'A letter arrives.',
  genre: 'mystery',
  tone: 'cold',
  characters: [
    { name: 'Lin', visualDescription: 'black hair' },
    { name: 'Bo', visualDescription: ' ', summary: 'a sailor' },
  ],
  scenes: [],
  props: [],
}

test('a script without a bible tells one by itself', () => {
  expect(resolveGeneratedScriptDirectorBible(script)).toMatchObject({
    storyPremise: 'A letter arrives.',
    theme: 'mystery',
    visualStyle: 'cold',
    pacingPlan: '',
    identityLock: 'Lin: black hair; Bo: a sailor',
    globalPhysicalRules: [],
  })
  // The Chinese title alone changes the separator, although the descriptions are in English.
  expect(resolveGeneratedScriptDirectorBible({ ...script, title: '月港' }).identityLock).toBe('Lin: black hair；Bo: a sailor')
})

test("a model's bible is read under both spellings and cut, the script's own texts are not", () => {
  // The blank `audioStrategy` and the null test must not hide the values under the other spelling.
  const bible = normalizeGeneratedScriptDirectorBible(
    {
      audioStrategy: ' ',
      audio_strategy: 'a'.repeat(1000),
      globalPhysicalRules: ['x ', ' x', ...Array.from({ length: 20 }, (_, index) => `rule ${index}`)],
      viewerComprehensionTest: null,
      viewer_comprehension_test: { silent_read: 'yes' },
    },
    { ...script, summary: 'b'.repeat(5000) },
  )
  expect(bible.audioStrategy).toHaveLength(900)
  // The answer has no premise, so the summary stands in for it, beyond the 1200 characters a
  // model's premise may have.
  expect(bible.storyPremise).toHaveLength(5000)
  // Of 22 rules the first 16 are kept: two of 'x' and rules 0 to 13. The two then become one,
  // which leaves 15.
  expect(bible.globalPhysicalRules).toEqual(['x', ...Array.from({ length: 14 }, (_, index) => `rule ${index}`)])
  expect(bible.viewerComprehensionTest.silentRead).toBe('yes')
  expect(
    normalizeGeneratedScriptDirectorBible({ globalPhysicalRules: 'x', global_physical_rules: ['y'] }, script).globalPhysicalRules,
  ).toEqual([])
})

test('a shot without a contract gets one that its speech and its plan decide', () => {
  const shot = synchronizeGeneratedScriptShotDirectorPlan({
    visualDescription: '林雨推门',
    dialogueOrNarration: '哈哈哈',
    directorPlan: { openingFrame: '门前', generationMode: 'First_frame_i2v' as never },
  })
  // Laughter alone is not speech, so the line of dialogue doesn't make this a speaking shot.
  expect(shot.speechMode).toBe('none')
  // Strict equality also rejects extra members that are undefined. The opening frame has become
  // the incoming state, and the missing closing frame an empty outgoing one.
  expect(shot.generationContract).toStrictEqual({
    ...createDefaultShotGenerationContract({ hasSpeech: false, music: 'global_post' }),
    continuity: { incomingState: '门前', outgoingState: '' },
  })
  // The generation mode in the plan is none that is known, so it is replaced, while the gaps are
  // filled from the opening frame and the visual description.
  expect(shot.directorPlan).toMatchObject({ firstFrameState: '门前', sceneBeat: '林雨推门', generationMode: 'multi_reference' })
})

test("a plan without frames takes the contract's states, and an explicit speech flag stays", () => {
  const contract = createDefaultShotGenerationContract()
  const shot = synchronizeGeneratedScriptShotDirectorPlan({
    visualDescription: 'She enters.',
    speechMode: 'none',
    generationContract: { ...contract, continuity: { incomingState: 'at the door', outgoingState: 'inside' } },
  })
  expect(shot.directorPlan).toMatchObject({ openingFrame: 'at the door', lastFrameState: 'inside' })
  // The flag in the contract that was passed in outranks `speechMode`, which says 'none' here.
  expect(shot.generationContract.audio.speech).toBe(true)
})

test("an accepted take's end state outlives the frame that was planned", () => {
  const planned = synchronizeGeneratedScriptShotDirectorPlan({
    visualDescription: 'She enters.',
    directorPlan: { openingFrame: 'at the door', closingFrame: 'inside', lastFrameState: 'inside' },
  })
  // Differs from the plan only in how the shot ends.
  const continuity = { incomingState: 'at the door', outgoingState: 'on her knees' }
  const adopted = adoptProductionShotContract(planned, { ...planned.generationContract, continuity })
  // Synchronizing once more must not bring back 'inside' from the old plan. That holds only if
  // adopting has changed the plan's closing frames along with the contract.
  const { directorPlan, generationContract } = synchronizeGeneratedScriptShotDirectorPlan(adopted)
  expect(generationContract.continuity).toEqual(continuity)
  expect(directorPlan).toMatchObject({ openingFrame: 'at the door', closingFrame: 'on her knees', lastFrameState: 'on her knees' })
})

test('the default strategy and intent are written in the language asked for', () => {
  const contract = createDefaultShotGenerationContract()
  // A side of type 'none' is left out along with its motif, so 'x' must not appear. The motif
  // 'rain' loses its spaces.
  const transition = { incoming: { type: 'fade', motif: ' rain ' }, outgoing: { type: 'none', motif: 'x' } } as const
  const shot = { visualDescription: '', requiredAssetNames: ['Lin', ' Bo', 'Lin'], generationContract: { ...contract, transition } }
  expect(defaultTransitionIntent(shot, 'zh')).toBe('入镜 fade（rain）')
  // Without a motif there are no brackets behind the type.
  expect(defaultTransitionIntent({ ...shot, generationContract: contract }, 'en')).toBe('Incoming cut; Outgoing cut')
  // Names are trimmed and repeats dropped: 'Lin', ' Bo', 'Lin' become two.
  expect(defaultReferenceStrategy(shot, 'zh')).toBe('使用结构化多参考绑定保持 Lin、Bo 的身份、场景与道具一致性；每项参考只承担其声明角色。')
  // With no assets required there is nothing to keep consistent, and the strategy is empty.
  expect(defaultReferenceStrategy({ visualDescription: '' }, 'en')).toBe('')
})
