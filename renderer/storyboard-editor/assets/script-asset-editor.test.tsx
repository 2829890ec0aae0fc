import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { asNode } from '#schema/canvas/node-data'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { browserStore } from '../../library/browser-store'
import { scriptAssetsFeature } from '../../script-workflows/assets/feature'
import { EditorContext } from '../../workbench/editor/editor-context'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { button, createWorld, readWorld, renderInProgram } from '../../world-library/test-world'
import { ScriptAssetEditor } from './script-asset-editor'

test('a new name is one step, which undo takes back in the World, too, and what else the World is told is none', async () => {
  const worldId = await createWorld('Harbour')
  const { id: promotedEntityId } = await browserStore.createCharacter(worldId, { name: 'Mara' })
  const mara = createSampleAsset({ id: 'mara', name: 'Mara', promotedWorldId: worldId, promotedEntityId })
  const script = createSampleScript([createSampleShot({ index: 1, visualDescription: 'Mara waits.' })], { characters: [mara] })
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'script', type: 'script', data: { script } })] }, {}, [
    scriptAssetsFeature,
  ])
  editor.set(({ project }) => ({ project: { ...project, activeWorldId: worldId } }))
  const readScript = () => asNode(editor.documentRef.current.windows[0], 'script')!.data.script!
  const readNames = async () => [readScript().shots[0]!.visualDescription, (await readWorld(worldId)).characters[0]!.name]

  async function save(texts: string[]) {
    let isClosed = false
    const { unmount } = await renderInProgram(
      <EditorContext value={editor}>
        <ScriptAssetEditor windowId="script" asset={readScript().characters[0]!} onClose={() => (isClosed = true)} />
      </EditorContext>,
    )
    for (const [at, text] of texts.entries()) await page.getByRole('textbox').nth(at).fill(text)
    await button('Save').click()
    await expect.poll(() => isClosed).toBe(true)
    await unmount()
  }

  await save(['Nora', 'A grey braid'])
  expect(await readNames()).toEqual(['Nora waits.', 'Nora'])
  editor.undoOnScreen('script')
  await expect.poll(readNames).toEqual(['Mara waits.', 'Mara'])
  expect(editor.get().historyState.undoCount).toBe(0)

  await save(['Mara', 'A short braid'])
  expect((await readWorld(worldId)).characters).toMatchObject([{ name: 'Mara', dna: { visualDescription: 'A short braid' } }])
  expect(readScript().characters).toMatchObject([{ visualDescription: 'A short braid' }])
  expect(editor.get().historyState.undoCount).toBe(0)
})
