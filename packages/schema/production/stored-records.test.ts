import { expect, test } from 'vitest'
import { findNormaliserFault } from '../hostile-values'
import { isRecord, toList, toRecord } from '../record-reading'
import { type BibleSourceScript, normalizeGeneratedScriptDirectorBible } from './director-bible'
import { type DirectedShot, synchronizeGeneratedScriptShotDirectorPlan } from './director-plan'
import { normalizeDirectorStageData } from './director-stage/director-stage'
import { createDirectorStageCamera, createDirectorStageObject } from './director-stage/director-stage-editing'
import { createDirectorStageCameraMotionKeyframes, createDirectorStageObjectPathKeyframes } from './director-stage/director-stage-motion'
import { createDefaultShotGenerationContract, normalizeShotGenerationContract } from './shots/shot-generation-contract'
import { type LinkedScript, reconcileGeneratedScriptShotLinks } from './shots/shot-links'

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
const actor = {
  ...createDirectorStageObject('actor', 'boy', 0, '林雨'),
  worldBinding: { kind: 'character', entityId: 'character_1', entityRevision: 2 },
}
const camera = createDirectorStageCamera({ position: [0, 2, 10], target: [0, 1, 0], fov: 40 }, 'Cam 1')
const stage = normalizeDirectorStageData({
  worldId: 'world_1',
  stage: { panorama: { imageUrl: 'tovan://blob/x', name: 'Harbour', rotation: 1, radius: 80 } },
  objects: [actor, createDirectorStageObject('primitive', 'table', 1, 'Desk')],
  cameras: [camera],
  activeCameraId: camera.id,
  timeline: {
    duration: 6,
    loop: false,
    keyframes: [
      ...createDirectorStageObjectPathKeyframes(
        createDirectorStageObject('actor', 'boy', 0, 'x'),
        [
          [0, 0, 0],
          [0, 0, 1],
        ],
        6,
      ).map((keyframe) => ({ ...keyframe, targetId: actor.id })),
      ...createDirectorStageCameraMotionKeyframes(camera, 6, 'orbit_left'),
    ],
  },
  captures: [
    { blobHash: 'sha256:a', cameraId: camera.id, capturedAt: '2024-01-01T00:00:00.000Z', width: 1920, height: 1080, outputWindowId: 'w' },
  ],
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
  { name: 'director stage', sample: stage, normalize: (value) => normalizeDirectorStageData(value) },
]

for (const { name, sample, normalize } of records) {
  test(`a ${name} survives any input, and its own output unchanged`, () => {
    expect(normalize(sample)).toStrictEqual(sample)
    expect(findNormaliserFault(normalize, sample)).toBeUndefined()
  })
}
