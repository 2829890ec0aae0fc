import { expect, test } from 'vitest'
import type { JsonRecord } from '#schema/record-reading'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript } from '#schema/scripts/sample-scripts'
import { getScriptAssetGroupId, getScriptBatchGroupId } from '#schema/canvas/canvas-group-rules'
import { hasActiveScriptVideoGeneration, resolveProductionScope } from './production-scope'
import { createSampleConnection, createSampleDocument, createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import { appendMissingPromptMentions, worldAssetMentionReference } from './world-asset-mentions'

const node = (id: string, type: string, data: JsonRecord = {}) => createSampleWindow({ id, type, data })
const asset = (id: string) => createSampleAsset({ id, name: id, worldAssetWindowId: id })

test('a production holds what its script is made from and what is made from it', () => {
  const windows = [
    node('script', 'script', { script: createSampleScript([], { characters: [asset('mara')], props: [asset('lamp')] }) }),
    node('other script', 'script'),
    node('text', 'text-editor'),
    node('distant text', 'text-editor'),
    node('mara', 'world-asset'),
    node('lamp', 'world-asset'),
    node('drafted', 'world-asset', { imageGeneration: { scriptAssetBinding: { scriptWindowId: 'script' } } }),
    node('foreign', 'world-asset', { autoCreatedByScriptWindowId: 'other script' }),
    node('board', 'image-generation', { storyboardGuideSelection: { scriptWindowId: 'script' } }),
    node('foreign board', 'image-generation', { storyboardGuideBinding: { scriptWindowId: 'other script' } }),
    node('rain', 'audio'),
    node('wind', 'audio'),
    node('shot', 'video-generation', { sourceScriptWindowId: 'script', status: 'generating' }),
    node('cut', 'composition', { clips: [{ sourceWindowId: 'shot' }] }),
    node('empty cut', 'composition', { sourceGroupIds: [getScriptBatchGroupId('script', 'videos')] }),
    node('foreign cut', 'composition', { clips: [{ sourceWindowId: 'elsewhere' }] }),
  ]
  const connections = [
    createSampleConnection('distant text', 'text'),
    createSampleConnection('text', 'script'),
    createSampleConnection('rain', 'script'),
    createSampleConnection('mara', 'script'),
    createSampleConnection('mara', 'other script'),
    createSampleConnection('lamp', 'shot'),
  ]
  const groups = [
    createSampleGroup(getScriptAssetGroupId('script', 'scene'), [windows[7]!]),
    createSampleGroup('mine', [windows[3]!, windows[2]!]),
    createSampleGroup('foreign', [windows[3]!, windows[9]!]),
  ]
  const document = createSampleDocument(windows, { connections, groups })
  const scope = resolveProductionScope(document, 'script')!
  const assets = ['mara', 'lamp', 'drafted', 'rain']
  expect(scope).toEqual({
    productionWindowId: 'script',
    windowIds: new Set(['script', 'text', ...assets, 'board', 'shot', 'cut', 'empty cut']),
    groupIds: new Set([getScriptAssetGroupId('script', 'scene'), 'mine']),
    connectionIds: new Set(['text>script', 'rain>script', 'mara>script', 'lamp>shot']),
    assetWindowIds: new Set(assets),
    videoWindowIds: new Set(['shot']),
    compositionWindowIds: new Set(['cut', 'empty cut']),
    sharedAssetWindowIds: new Set(['mara']),
  })
  expect(resolveProductionScope(document, 'shot')).toBeUndefined()
  expect(['script', 'other script', undefined].map((id) => hasActiveScriptVideoGeneration(windows, id))).toEqual([true, false, false])
})

test('a chosen world asset becomes a mention', () => {
  const mara = { worldId: 'world', entityId: 'e1', entityType: 'character', entityName: ' ', instanceName: 'Mara-1', previewUrl: '' }
  expect(worldAssetMentionReference(mara)).toEqual({
    id: 'world-entity:character:e1',
    label: 'Mara-1',
    source: 'world_asset',
    kind: 'character',
    worldId: 'world',
    entityId: 'e1',
  })
  expect(worldAssetMentionReference({ ...mara, entityType: 'shared_asset' })).toBeUndefined()
  expect(worldAssetMentionReference({ ...mara, worldId: undefined })).toBeUndefined()
})

const prompts = [
  { prompt: '', expected: '@Mara @Lamp' },
  { prompt: 'Rain', expected: 'Rain @Mara @Lamp' },
  { prompt: 'Rain\n', expected: 'Rain\n@Mara @Lamp' },
  { prompt: 'Near @Lamp.', expected: 'Near @Lamp. @Mara' },
  { prompt: '@Mara at @Lamp ', expected: '@Mara at @Lamp ' },
]
for (const { prompt, expected } of prompts) {
  test(`mentions missing in ${JSON.stringify(prompt)} are added`, () => {
    expect(appendMissingPromptMentions(prompt, [{ label: 'Mara' }, { label: 'Lamp' }])).toBe(expected)
  })
}
