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
  expect(await readTexts()).toEqual(['Nora waits.', 'Nora', 'A grey braid'])
  editor.undoOnScreen('script')
  await expect.poll(readTexts).toEqual(['Mara waits.', 'Mara', undefined])
  expect(editor.get().historyState.undoCount).toBe(0)
  editor.redo()
  await expect.poll(readTexts).toEqual(['Nora waits.', 'Nora', 'A grey braid'])
})
