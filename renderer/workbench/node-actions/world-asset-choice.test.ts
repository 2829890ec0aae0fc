import { expect, test } from 'vitest'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { settleCanvasDocument } from '#schema/canvas/settle-canvas-document'
import { createTestEditor, type TestEditor } from '../editor/test-editor'
import { worldAssetChoiceActions } from './world-asset-choice'

const asset = (entityName: string) => ({ worldId: 'world', entityType: 'character', entityId: entityName, entityName })
const COUNTS = { total: 0, image: 0, video: 0, audio: 0 }

function choose(editor: TestEditor, ...names: string[]) {
  const actions = worldAssetChoiceActions(editor)
  actions.chooseReferences({ targetWindowId: 'shot', modelLabel: '', existingCounts: COUNTS, limits: COUNTS, speakingCharacterIds: [] })
  actions.applyWorldAssetsFromDialog(names.map(asset))
}

test.each([
  ['@Anna waits', 'Ann', '@Anna waits @Ann'],
  ['@Ann waits', 'Ann', '@Ann waits'],
  ['@林月站在灯下', '林月', '@林月站在灯下'],
  ['@林月华站在灯下', '林月', '@林月华站在灯下 @林月'],
])('"%s" with the chosen asset %s becomes "%s"', (prompt, name, expected) => {
  const nodes = [name, '林月华'].map((id) => createSampleWindow({ id, type: 'world-asset', data: asset(id) }))
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'shot', type: 'image-generation', data: { prompt } }), ...nodes] })
  choose(editor, name)
  const { windows, connections } = editor.documentRef.current
  expect(windows[0]?.data.prompt).toBe(expected)
  expect(connections).toMatchObject([{ fromWindowId: name, toWindowId: 'shot' }])
})

test("a chosen asset stays in the prompt of a storyboard's clip, until one undo", () => {
  const script = createSampleScript([
    createSampleShot({ index: 1, finalPrompt: 'Fog.', finalPromptSource: 'user', finalPromptStatus: 'ready' }),
  ])
  const data = { prompt: 'Fog.', promptSource: 'script', sourceScriptWindowId: 'script', sourceScriptShotId: 'shot-1' }
  const editor = createTestEditor({
    windows: [
      createSampleWindow({ id: 'shot', type: 'video-generation', data }),
      createSampleWindow({ id: 'script', type: 'script', data: { script } }),
      createSampleWindow({ id: 'Ann', type: 'world-asset', data: asset('Ann') }),
    ],
  })
  const read = () => [editor.documentRef.current.windows[0]?.data.prompt, editor.documentRef.current.connections.length]
  const relight = () => editor.updateScriptNodeScriptWithoutHistory('script', { ...script, summary: `${script.summary} ` })
  choose(editor, 'Ann')
  relight()
  expect(read()).toEqual(['Fog. @Ann', 1])
  editor.undo()
  expect(read()).toEqual(['Fog.', 0])
})

test('what was removed from a clip and is chosen again is back in its words, which go on following the shot', () => {
  const names = ['Ann', 'Ben']
  const characters = names.map((name) => createSampleAsset({ id: name, name, promotedEntityId: name }))
  const tell = (finalPrompt: string) => {
    const written = { finalPrompt, finalPromptSource: 'optimized', finalPromptStatus: 'ready' } as const
    return createSampleScript([createSampleShot({ index: 1, ...written, referencedAssetIds: names })], { characters })
  }
  const data = { sourceScriptWindowId: 'script', sourceScriptShotId: 'shot-1', status: 'idle' }
  const windows = [
    createSampleWindow({ id: 'script', type: 'script', data: { script: tell('Fog. @Ann calls @Ben.') } }),
    ...names.map((id) => createSampleWindow({ id, type: 'world-asset', data: asset(id) })),
    createSampleWindow({ id: 'shot', type: 'video-generation', data }),
  ]
  const editor = createTestEditor(settleCanvasDocument(createSampleDocument(windows)))
  const read = () => editor.documentRef.current.windows.at(-1)?.data.prompt
  const remove = (name: string) =>
    editor.deleteConnection(editor.documentRef.current.connections.find(({ fromWindowId }) => fromWindowId === name)!.id)
  names.forEach(remove)
  expect(read()).toBe('Fog. calls .')
  choose(editor, ...names)
  expect(read()).toBe('Fog. @Ann calls @Ben.')
  const chosen = editor.documentRef.current
  expect(chosen.connections.map(({ fromWindowId }) => fromWindowId)).toEqual(expect.arrayContaining(names))
  expect(chosen.windows.at(-1)?.data).not.toHaveProperty('promptMentionReferences')
  editor.updateWindowData('script', { script: tell('Sun. @Ann calls @Ben.') })
  expect(read()).toBe('Sun. @Ann calls @Ben.')
})
