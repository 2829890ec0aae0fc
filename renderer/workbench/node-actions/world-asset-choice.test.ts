import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../editor/test-editor'
import { worldAssetChoiceActions } from './world-asset-choice'

const asset = (entityName: string) => ({ worldId: 'world', entityType: 'character', entityId: entityName, entityName })
const COUNTS = { total: 0, image: 0, video: 0, audio: 0 }

test.each([
  ['@Anna waits', 'Ann', '@Anna waits @Ann'],
  ['@Ann waits', 'Ann', '@Ann waits'],
  ['@林月站在灯下', '林月', '@林月站在灯下'],
  ['@林月华站在灯下', '林月', '@林月华站在灯下 @林月'],
])('"%s" with the chosen asset %s becomes "%s"', (prompt, name, expected) => {
  const nodes = [name, '林月华'].map((id) => createSampleWindow({ id, type: 'world-asset', data: asset(id) }))
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'shot', type: 'image-generation', data: { prompt } }), ...nodes] })
  const actions = worldAssetChoiceActions(editor)
  actions.chooseReferences({ targetWindowId: 'shot', modelLabel: '', existingCounts: COUNTS, limits: COUNTS, speakingCharacterIds: [] })
  actions.applyWorldAssetsFromDialog([asset(name)])
  const { windows, connections } = editor.documentRef.current
  expect(windows[0]?.data.prompt).toBe(expected)
  expect(connections).toMatchObject([{ fromWindowId: name, toWindowId: 'shot' }])
})
