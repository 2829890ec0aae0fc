import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { asNode } from '#schema/canvas/node-data'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { settleCanvasDocument } from '#schema/canvas/settle-canvas-document'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import { syncScriptShotAssetReferences } from '#schema/scripts/mentions/script-asset-mentions'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { createEmptyScriptAsset } from '#interface-rules/script-assets/asset-edits'
import { browserStore } from '../../library/browser-store'
import { scriptAssetsFeature } from '../../script-workflows/assets/feature'
import { EditorContext } from '../../workbench/editor/editor-context'
import { createTestEditor, type TestEditor } from '../../workbench/editor/test-editor'
import { button, createWorld, readWorld, renderInProgram } from '../../world-library/test-world'
import { updateScript } from '../update-script'
import { ScriptAssetEditor } from './script-asset-editor'

async function save(editor: TestEditor, asset: GeneratedScriptAsset, texts: string[]) {
  let isClosed = false
  const { unmount } = await renderInProgram(
    <EditorContext value={editor}>
      <ScriptAssetEditor windowId="script" asset={asset} onClose={() => (isClosed = true)} />
    </EditorContext>,
  )
  for (const [at, text] of texts.entries()) await page.getByRole('textbox').nth(at).fill(text)
  await button('Save').click()
  await expect.poll(() => isClosed).toBe(true)
  await unmount()
}

test('what is saved of an asset is one step, which undo takes back whole, in the World as well', async () => {
  const worldId = await createWorld('Harbour')
  const { id: promotedEntityId } = await browserStore.createCharacter(worldId, { name: 'Mara' })
  const mara = createSampleAsset({ id: 'mara', name: 'Mara', promotedWorldId: worldId, promotedEntityId })
  const script = createSampleScript([createSampleShot({ index: 1, visualDescription: 'Mara waits.' })], { characters: [mara] })
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'script', type: 'script', data: { script } })] }, {}, [
    scriptAssetsFeature,
  ])
  editor.set(({ project }) => ({ project: { ...project, activeWorldId: worldId } }))
  const readScript = () => asNode(editor.documentRef.current.windows[0], 'script')!.data.script!
  async function readTexts() {
    const { name, dna } = (await readWorld(worldId)).characters[0]!
    return [readScript().shots[0]!.visualDescription, name, dna.visualDescription]
  }

  await save(editor, readScript().characters[0]!, ['Nora', 'A grey braid'])
  expect(await readTexts()).toEqual(['Nora waits.', 'Nora', 'A grey braid'])
  editor.undoOnScreen('script')
  await expect.poll(readTexts).toEqual(['Mara waits.', 'Mara', undefined])
  expect(editor.get().historyState.undoCount).toBe(0)
  editor.redo()
  await expect.poll(readTexts).toEqual(['Nora waits.', 'Nora', 'A grey braid'])
})

test.for([
  { name: 'gets its node at once, and brings back no other', placed: ['Mara'], added: ['Mara (red coat)'] },
  { name: 'waits for its node while nobody has one', placed: [], added: [] },
])('a look that is added to a storyboard $name', async ({ placed, added }) => {
  const worldId = await createWorld('Harbour')
  async function createAsset(name: string) {
    const { id } = await browserStore.createCharacter(worldId, { name })
    return createSampleAsset({ id: name, name, promotedWorldId: worldId, promotedEntityId: id, worldAssetWindowId: name })
  }
  const characters = [await createAsset('Mara'), await createAsset('Tom')]
  const shot = createSampleShot({ index: 1, visualDescription: 'Mara waits.' })
  const { script: stored } = syncScriptShotAssetReferences(createSampleScript([shot], { characters }))
  const nodes = characters.map(({ id, name: entityName, promotedEntityId: entityId }) => {
    const data = { worldId, entityType: 'character', entityId, entityName }
    return createSampleWindow({ id, title: entityName, type: 'world-asset', data })
  })
  const windows = [
    createSampleWindow({ id: 'script', type: 'script', data: { script: stored } }),
    createSampleWindow({ id: 'clip', type: 'video-generation', data: { sourceScriptWindowId: 'script', sourceScriptShotId: shot.id } }),
    ...nodes.filter(({ id }) => placed.includes(id)),
  ]
  const editor = createTestEditor(settleCanvasDocument(createSampleDocument(windows)), {}, [scriptAssetsFeature])
  editor.set(({ project }) => ({ project: { ...project, activeWorldId: worldId } }))
  function readCanvas() {
    const { connections, windows: now } = editor.documentRef.current
    const inputs = new Set(connections.flatMap(({ fromWindowId, toWindowId }) => (toWindowId === 'clip' ? fromWindowId : [])))
    const titles = (shown: typeof now) => shown.map(({ title }) => title)
    return { nodes: titles(now.filter(({ type }) => type === 'world-asset')), sent: titles(now.filter(({ id }) => inputs.has(id))) }
  }

  await save(editor, createEmptyScriptAsset('character'), ['Mara (red coat)', 'A red coat'])
  expect(readCanvas()).toEqual({ nodes: [...placed, ...added], sent: placed })
  const rewritten = { ...shot, visualDescription: 'Mara (red coat) waits.' }
  updateScript(editor, 'script', (script) => ({ ...script, shots: [rewritten] }))
  expect(readCanvas().sent).toEqual(added)
  editor.undo()
  expect(readCanvas().sent).toEqual(placed)
  editor.undo()
  expect(readCanvas()).toEqual({ nodes: placed, sent: placed })
  expect(editor.get().historyState.undoCount).toBe(0)
})

test('an asset leaves the storyboard in its editor, also after the World has lost it', async () => {
  const worldId = await createWorld('Harbour')
  const { id: promotedEntityId } = await browserStore.createCharacter(worldId, { name: 'Mara' })
  const link = { promotedWorldId: worldId, promotedEntityId }
  const mara = createSampleAsset({ id: 'mara', name: 'Mara', ...link })
  const gone = createSampleAsset({ id: 'gone', name: 'Tom', ...link, promotedEntityId: 'deleted' })
  const script = createSampleScript([], { characters: [mara, gone] })
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'script', type: 'script', data: { script } })] })
  editor.set(({ project }) => ({ project: { ...project, activeWorldId: worldId } }))
  const readNames = () => asNode(editor.documentRef.current.windows[0], 'script')!.data.script!.characters.map(({ name }) => name)
  function Drawer({ asset }: { asset: GeneratedScriptAsset }) {
    const [isOpen, setOpen] = useState(true)
    return isOpen && <ScriptAssetEditor windowId="script" asset={asset} onClose={() => setOpen(false)} />
  }
  const open = (asset: GeneratedScriptAsset) =>
    renderInProgram(
      <EditorContext value={editor}>
        <Drawer asset={asset} />
      </EditorContext>,
    )

  const { unmount } = await open(gone)
  await button('Remove from storyboard').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove from storyboard' }).click()
  await expect.poll(readNames).toEqual(['Mara'])
  await unmount()
  await open(mara)
  await button('Delete').click()
  await expect.element(page.getByText('Assets deleted: 1').first()).toBeVisible()
  expect(readNames()).toEqual([])
})

test('whoever adds somebody whom the World has is told how to use that one', async () => {
  const worldId = await createWorld('Harbour')
  await browserStore.createCharacter(worldId, { name: 'Mara' })
  const editor = createTestEditor({
    windows: [createSampleWindow({ id: 'script', type: 'script', data: { script: createSampleScript([]) } })],
  })
  editor.set(({ project }) => ({ project: { ...project, activeWorldId: worldId } }))
  const asset = createEmptyScriptAsset('character')
  await renderInProgram(
    <EditorContext value={editor}>
      <ScriptAssetEditor windowId="script" asset={asset} onClose={() => {}} />
    </EditorContext>,
  )
  await page.getByRole('textbox').first().fill('Mara')
  await button('Save').click()
  await expect.element(page.getByText('write @Mara in a shot').first()).toBeVisible()
})
