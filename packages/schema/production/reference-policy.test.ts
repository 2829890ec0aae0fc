import { expect, test } from 'vitest'
import type { WorldBundle } from '../records/world'
import type { GeneratedScriptMentionRef, GeneratedScriptShot } from './generated-script'
import { mergeRevisionRefs, mergeShotReferencePolicies, type ReferencePolicy, removeShotReferencePolicy } from './reference-policy'
import { resolveScriptShotWorldMentionPolicy } from '../scripts/mentions/script-shot-references'
import { findWorldStylePreset } from './styles/world-style-catalogue'

const policy = (fields: Partial<ReferencePolicy>): ReferencePolicy => ({ characterRefs: [], propRefs: [], ...fields })
const override = { preset: 'guofeng_ink', params: { seed: 4, tone: 'dry' } }

test('merging unites the lists and takes everything else from the first policy that has it', () => {
  expect(
    mergeShotReferencePolicies(
      undefined,
      policy({ characterRefs: [{ id: 'a', revision: 2 }], styleProfileId: 'p1' }),
      policy({ characterRefs: [{ id: 'b' }, { id: 'a', revision: 5 }], sceneRef: { id: 's1' }, styleOverride: override }),
      policy({ sceneRef: { id: 's2' }, motionBoardBlobHash: 'sha256:m' }),
    ),
  ).toStrictEqual({
    characterRefs: [{ id: 'a', revision: 2 }, { id: 'b' }],
    sceneRef: { id: 's1' },
    propRefs: [],
    styleProfileId: 'p1',
    motionBoardBlobHash: 'sha256:m',
  })
})

test('removing a policy takes only what it contributed', () => {
  const full = policy({
    characterRefs: [{ id: 'a', revision: 2 }, { id: 'b' }],
    sceneRef: { id: 's1' },
    styleOverride: override,
    voiceProfileRef: { id: 'a', revision: 1 },
  })
  const mentioned = policy({ characterRefs: [{ id: 'a' }], styleOverride: { params: { tone: 'dry', seed: 4 }, preset: 'guofeng_ink' } })
  expect(removeShotReferencePolicy(full, mentioned)).toStrictEqual({
    characterRefs: [{ id: 'b' }],
    sceneRef: { id: 's1' },
    propRefs: [],
    voiceProfileRef: { id: 'a', revision: 1 },
  })
  expect(removeShotReferencePolicy(full, full)).toStrictEqual(policy({}))
})

test('joining references with ids keeps the last revision in the first place', () => {
  const refs = [{ id: 'a', revision: 1 }, { id: 'c' }, { id: 'a', revision: 2 }]
  expect(mergeRevisionRefs(refs, ['a', 'b'])).toEqual([{ id: 'a', revision: 2 }, { id: 'c' }, { id: 'b' }])
})

const bundle = {
  world: { id: 'w1', style: { profiles: [{ id: 'p1', name: 'One' }] } },
  characters: [{ id: 'c1', revision: 7 }],
  scenes: [],
  props: [],
} as unknown as WorldBundle
const script = {
  characters: [{ id: 'a1', kind: 'character', name: '林雨', promotedEntityId: 'c1', promotedWorldId: 'w1' }],
  scenes: [{ id: 'a2', kind: 'scene', name: '月港', worldMatch: { entityId: 's1' } }],
  props: [],
} as unknown as Parameters<typeof resolveScriptShotWorldMentionPolicy>[0]
const shot = (fields: object) => ({ referencedAssetIds: [], ...fields }) as unknown as GeneratedScriptShot
const mention = (fields: Partial<GeneratedScriptMentionRef>): GeneratedScriptMentionRef => ({
  id: 'm',
  label: '',
  source: 'world_asset',
  ...fields,
})
const styleMention = (id: string, entityId: string) => mention({ id, entityId, source: 'world_style', kind: 'style' })

test("a shot's mentions and assets become references of the first one's world", () => {
  const resolved = resolveScriptShotWorldMentionPolicy(
    script,
    shot({
      referencedAssetIds: ['a1', 'a2', 'gone'],
      mentionRefs: [
        mention({ id: 'a1', source: 'script_asset' }),
        mention({ id: 'x', kind: 'prop', entityId: 'p9', worldId: 'w2' }),
        styleMention('world-style-preset:guofeng_ink', 'guofeng_ink'),
        styleMention('world-style-profile:p1', 'p1'),
        styleMention('world-style-profile:gone', 'gone'),
      ],
    }),
    bundle,
  )
  expect(resolved).toStrictEqual({
    worldId: 'w1',
    referencePolicy: { characterRefs: [{ id: 'c1', revision: 7 }], sceneRef: { id: 's1' }, propRefs: [], styleProfileId: 'p1' },
    entities: [
      { kind: 'character', entityId: 'c1', entityName: '林雨', worldId: 'w1' },
      { kind: 'scene', entityId: 's1', entityName: '月港', worldId: 'w1' },
    ],
  })
})

test('a style alone needs a world to belong to', () => {
  const styled = shot({ mentionRefs: [styleMention('world-style-preset:guofeng_ink', 'guofeng_ink')] })
  const { stylePrompt, negativePrompt } = findWorldStylePreset('guofeng_ink')!
  expect(resolveScriptShotWorldMentionPolicy(script, styled)).toBeUndefined()
  expect(resolveScriptShotWorldMentionPolicy(script, styled, bundle)).toEqual({
    worldId: 'w1',
    referencePolicy: policy({ styleOverride: { preset: 'guofeng_ink', stylePrompt, negativePrompt, styleRefBlobs: [] } }),
    entities: [],
  })
})

test('references that the user chose for the final prompt replace those of the shot', () => {
  const chosen = { finalPrompt: '雨夜', finalPromptSource: 'user', finalPromptMentionRefs: [] }
  expect(resolveScriptShotWorldMentionPolicy(script, shot({ referencedAssetIds: ['a1'], ...chosen }), bundle)).toBeUndefined()
})
