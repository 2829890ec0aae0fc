import { expect, test } from 'vitest'
import { findNormaliserFault } from '../hostile-values'
import { isRecord, toList, toRecord } from '../record-reading'
import { type BibleSourceScript, normalizeGeneratedScriptDirectorBible } from './director-bible'
import { type DirectedShot, synchronizeGeneratedScriptShotDirectorPlan } from './director-plan'
import { createDefaultShotGenerationContract, normalizeShotGenerationContract } from './shot-generation-contract'
import { type LinkedScript, reconcileGeneratedScriptShotLinks } from './shot-links'

const contract = {
  audio: { speech: true, ambience: false, foley: true, music: 'native' },
  continuity: { incomingState: 'seated', outgoingState: 'standing' },
  transition: { incoming: { type: 'fade', motif: 'rain' }, outgoing: { type: 'cut', anchorId: 'door' } },
  dependency: 'shared_anchor',
}
const asset = { name: '林雨', visualDescription: '黑发，'.repeat(700) }
const script: BibleSourceScript = { title: '月港', summary: '雨夜', tone: '冷', characters: [asset], scenes: [], props: [asset] }
const bible = {
  ...normalizeGeneratedScriptDirectorBible({}, script),
  audioStrategy: 'Rain throughout',
  globalPhysicalRules: ['Gravity holds', 'Rain falls'],
  viewerComprehensionTest: { whoWantsWhat: 'She wants the letter', whatBlocksIt: '', whatChanges: '', silentRead: '' },
}
const shot = synchronizeGeneratedScriptShotDirectorPlan({
  visualDescription: '林雨推门',
  requiredAssetNames: ['林雨'],
  dialogueOrNarration: '林雨：“谁？”',
  directorPlan: { openingFrame: '门前', propState: { initial: '', change: '', final: '', forbidden: '' } },
  generationContract: createDefaultShotGenerationContract(),
})
const storyboard = reconcileGeneratedScriptShotLinks({
  shots: [0, 1, 2].map((position) => ({ ...shot, id: `shot_${position}`, index: position + 1 })),
  shotLinks: [],
})

const records: { name: string; sample: unknown; normalize: (value: unknown) => unknown }[] = [
  { name: 'shot generation contract', sample: contract, normalize: (value) => normalizeShotGenerationContract(value) },
  { name: 'director bible', sample: bible, normalize: (value) => normalizeGeneratedScriptDirectorBible(value, script) },
  {
    name: 'synchronised shot',
    sample: shot,
    normalize: (value) => synchronizeGeneratedScriptShotDirectorPlan(toRecord(value) as unknown as DirectedShot),
  },
  {
    name: 'linked storyboard',
    sample: storyboard,
    normalize: (value) => {
      const { shots, shotLinks } = toRecord(value)
      const numbered = toList(shots)
        .filter(isRecord)
        .map((item, position) => ({ ...item, id: `shot_${position}`, index: position + 1 }))
      return reconcileGeneratedScriptShotLinks({ shots: numbered, shotLinks } as unknown as LinkedScript)
    },
  },
]

for (const { name, sample, normalize } of records) {
  test(`a ${name} survives any input, and its own output unchanged`, () => {
    expect(normalize(sample)).toStrictEqual(sample)
    expect(findNormaliserFault(normalize, sample)).toBeUndefined()
  })
}
