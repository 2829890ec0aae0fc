import { expect, test, vi } from 'vitest'
import { ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { getImageGenerationTaskData } from '#schema/canvas/generation-state/index'
import type { ScriptData } from '#schema/canvas/node-data'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { renameInStoryboard } from '#schema/canvas/storyboard-names'
import type { CloudImageModel } from '#schema/generation/cloud-account'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { listDueAssetImages, priceDueAssetImages } from '#interface-rules/script-assets/due-asset-images'
import { getScriptWorkflowActionState, getUngeneratedScriptAssets } from '#interface-rules/script-state/index'
import { appToast } from '../../foundation/toasts'
import { noteStoredChange, queryClient } from '../../library/query-cache'
import {
  attachStoredCharacterAsset,
  createStoredCharacter,
  createStoredWorld,
  deleteStoredWorldAssets,
  upsertStoredWorldAssetGenerationState,
} from '../../library/worlds/stored-worlds'
import { worldQueryKeys } from '../../library/worlds/world-query-keys'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { assetPasses } from './asset-passes'
import { scriptAssetsFeature } from './feature'
import { readScriptData, requireWorld } from './prepare-assets'
import { scriptAssetActions } from './script-asset-actions'
import { renameScriptAsset, replaceScriptAssetImage } from './single-asset-actions'

const mara = createSampleAsset({ id: 'mara', name: 'Mara', summary: 'The keeper', visualDescription: 'A grey braid and a yellow oilskin' })
const key = createSampleAsset({ id: 'key', kind: 'prop', name: 'Lamp key', summary: 'A brass key' })
const shown = ['mara', 'key', 'double', 'tom'].map((id) => ({ id, scriptAssetId: id, label: id, source: 'script_asset' }) as const)
const prompt = { finalPrompt: 'All are here.', finalPromptSource: 'user', finalPromptStatus: 'ready' } as const
const shots = [createSampleShot({ index: 1, visualDescription: 'Mara waits.', ...prompt, finalPromptMentionRefs: [...shown] })]
const script = createSampleScript(shots, { characters: [mara], props: [key] })

async function openScript(data: ScriptData = { script }) {
  const { id: worldId } = await createStoredWorld({ name: crypto.randomUUID() })
  const editor = createTestEditor({ windows: [createSampleWindow({ id: 'script', type: 'script', data })] }, {}, [scriptAssetsFeature])
  editor.set(({ project }) => ({ project: { ...project, activeWorldId: worldId } }))
  const nodes = () => editor.documentRef.current.windows.filter(({ type }) => type === 'world-asset')
  return {
    ...{ editor, worldId, nodes },
    runs: () => nodes().map(getImageGenerationTaskData),
    generateAll: () => scriptAssetActions(editor).requestGenerateAllScriptAssets('script'),
  }
}

test("a double click queues each picture once, written from the entity's full look", async () => {
  const { editor, worldId, runs, generateAll } = await openScript()
  await Promise.all([generateAll(), generateAll()])
  await vi.waitFor(() => expect(runs()).toMatchObject([{ status: 'queued' }, { status: 'queued' }]))
  expect(editor.commits.filter(({ kind }) => kind === 'generation.start')).toHaveLength(1)
  expect(runs()[0]).toMatchObject({ worldId, scriptAssetBinding: { assetId: 'mara' }, prompt: expect.stringContaining('yellow oilskin') })
  expect((await requireWorld(worldId)).characters).toHaveLength(1)
})

test('no picture is ordered for an asset that the world has under its name', async () => {
  const { worldId, nodes, runs, generateAll } = await openScript()
  const { id } = await createStoredCharacter(worldId, { name: 'MARA' })
  await attachStoredCharacterAsset(id, { blobHash: `sha256:${'1'.repeat(64)}`, role: 'character_sheet' })
  await generateAll()
  expect(runs()).toMatchObject([undefined, { status: 'queued' }])
  expect(nodes()[0]?.data.entityId).toBe(id)
  expect((await requireWorld(worldId)).characters).toHaveLength(1)
})

test('who is only heard and what no shot shows get no picture, but join the World, and hold nothing up', async () => {
  const shot = createSampleShot({
    ...{ index: 1, visualDescription: 'An empty pier.', requiredAssetNames: ['Mara', 'Tom'] },
    ...{ dialogueOrNarration: 'Mara (off-screen): Tom!', speechMode: 'offscreen_dialogue' },
  })
  const tom = createSampleAsset({ id: 'tom', name: 'Tom' })
  const { editor, worldId, nodes, runs, generateAll } = await openScript({
    script: createSampleScript([shot], { characters: [mara, tom], props: [key] }),
  })
  const isDone = () => getScriptWorkflowActionState(readScriptData(editor, 'script')).allAssetsGenerated
  await generateAll()
  expect(runs()).toMatchObject([undefined, { status: 'queued' }, undefined])
  const { characters, props } = await requireWorld(worldId)
  expect([...characters, ...props].map(({ name }) => name).sort()).toEqual(['Lamp key', 'Mara', 'Tom'])
  expect(isDone()).toBe(false)

  const { id } = characters.find(({ name }) => name === 'Tom')!
  await attachStoredCharacterAsset(id, { blobHash: `sha256:${'1'.repeat(64)}`, role: 'character_sheet' })
  editor.updateImageGenerationTaskData(nodes()[1]!.id, { status: 'complete', imageBlobHash: `sha256:${'1'.repeat(64)}` })
  editor.set({ activeWorld: await requireWorld(worldId) })
  assetPasses(editor).syncAssets()
  expect([isDone(), readScriptData(editor, 'script')?.assetPreparationStatus]).toEqual([true, 'succeeded'])
})

test('a failed picture is ordered again, but not one that is paid for and only failed to be saved', async () => {
  const { editor, nodes, runs, generateAll } = await openScript()
  await generateAll()
  editor.updateImageGenerationTaskData(nodes()[0]!.id, { status: 'failed', generationError: 'Busy' })
  editor.updateImageGenerationTaskData(nodes()[1]!.id, { status: 'complete', imageBlobHash: 'paid', assetStoreError: 'Disk full' })
  assetPasses(editor).syncAssets()
  await generateAll()
  expect(runs()).toMatchObject([{ status: 'queued', prompt: expect.stringContaining('yellow oilskin') }, { imageBlobHash: 'paid' }])
})

test('no picture is ordered again that a provider has taken, or may have', async () => {
  const { editor, nodes, runs, generateAll } = await openScript()
  await generateAll()
  const [taken, unclear] = nodes().map(({ id }) => id)
  const task = { status: 'failed', generationMode: 'local_byok', generationTaskId: 'task' } as const
  editor.updateImageGenerationTaskData(taken!, { ...task, generationProviderStatus: 'running' })
  editor.updateImageGenerationTaskData(unclear!, { ...task, generationErrorCode: 'PROVIDER_SUBMISSION_UNKNOWN' })
  assetPasses(editor).syncAssets()
  await generateAll()
  expect(runs()).toMatchObject([{ status: 'failed' }, { status: 'failed' }])

  const warn = vi.spyOn(appToast, 'warning')
  editor.updateImageGenerationTaskData(taken!, { ...task, generationErrorCode: 'PROVIDER_SUBMISSION_UNKNOWN' })
  await generateAll()
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('open each asset to generate it again'))
})

test('what an agent is drawing is left out, and the user is told when there is nothing else to order', async () => {
  const { editor, worldId, runs, generateAll } = await openScript()
  const { id: entityId } = await createStoredCharacter(worldId, { name: 'Mara' })
  const isBeingDrawn = { status: 'generating', generationOwner: 'desktop_mcp', prompt: 'Mara', queuedAt: new Date().toISOString() }
  await upsertStoredWorldAssetGenerationState({ worldId, entityType: 'character', entityId, state: isBeingDrawn })
  await generateAll()
  expect(runs()).toMatchObject([undefined, { status: 'queued' }])

  const tell = vi.spyOn(appToast, 'info')
  editor.updateWindowData('script', { script: { ...readScriptData(editor, 'script')!.script!, props: [] } })
  await generateAll()
  expect(runs()[0]).toBeUndefined()
  expect(tell).toHaveBeenCalledWith('The assets are being generated.')
})

test('the price that is told beforehand is that of the pictures that are then ordered', async () => {
  const characters = [mara, { ...mara, id: 'double' }, createSampleAsset({ id: 'tom', name: 'Tom' })]
  const { editor, worldId, nodes, runs, generateAll } = await openScript({ script: { ...script, characters } })
  const { id: tomId } = await createStoredCharacter(worldId, { name: 'Tom' })
  await attachStoredCharacterAsset(tomId, { blobHash: `sha256:${'1'.repeat(64)}`, role: 'character_sheet' })
  const prices = { '2K': 3, '4K': 5 }
  const models = [
    { id: 'painter', available: true, targetKinds: [], pricing: { creditsByResolution: prices } },
  ] as unknown as CloudImageModel[]
  async function tellPrice() {
    const { windows } = editor.documentRef.current
    const surroundings = { scriptWindowId: 'script', windows, bundle: await requireWorld(worldId), generations: new Map() }
    const assets = getUngeneratedScriptAssets(readScriptData(editor, 'script')!.script!)
    return priceDueAssetImages(listDueAssetImages(assets, surroundings), models)
  }
  const orderedPrice = () =>
    runs()
      .filter((run) => run?.status === 'queued')
      .reduce((sum, run) => sum + prices[run!.imageResolution as '2K' | '4K'], 0)

  expect(await tellPrice()).toBe(6)
  await generateAll()
  expect(orderedPrice()).toBe(6)

  const nodeOf = (assetId: string) => nodes()[runs().findIndex((run) => run?.scriptAssetBinding?.assetId === assetId)]!.id
  editor.updateImageGenerationTaskData(nodeOf('mara'), { status: 'complete', imageBlobHash: 'paid', assetStoreError: 'Disk full' })
  editor.updateImageGenerationTaskData(nodeOf('key'), { status: 'failed', imageResolution: '4K' })
  assetPasses(editor).syncAssets()
  expect(await tellPrice()).toBe(5)
  await generateAll()
  expect(orderedPrice()).toBe(5)
})

test('a cancelled preparation queues nothing', async () => {
  const { editor, runs, generateAll } = await openScript()
  const request = generateAll()
  await Promise.resolve()
  scriptAssetActions(editor).cancelScriptAssetPreparation('script')
  await request
  expect(runs().filter(Boolean)).toEqual([])
  expect(readScriptData(editor, 'script')?.assetPreparationStatus).toBe('idle')
})

test('an audited spreadsheet gets its entities and nodes once, without any picture being ordered', async () => {
  const shots = [
    createSampleShot({
      index: 1,
      spreadsheetSource: { sourceUnitId: 'row', rowNumber: 2, cells: [{ columnIndex: 0, header: 'Shot', value: '1' }] },
    }),
  ]
  const { editor, worldId, runs } = await openScript({ script: { ...script, shots }, spreadsheetAssetAuditStatus: 'succeeded' })
  assetPasses(editor).prepareImportedScripts(worldId)
  await vi.waitFor(() => expect(runs()).toEqual([undefined, undefined]))
  const settled = editor.documentRef.current
  assetPasses(editor).prepareImportedScripts(worldId)
  expect(editor.documentRef.current).toBe(settled)
})

test("a finished picture doesn't bring a deleted entity back", async () => {
  const { editor, worldId, nodes, generateAll } = await openScript()
  await generateAll()
  const entityId = (await requireWorld(worldId)).characters[0]!.id
  await deleteStoredWorldAssets({ worldId, assets: [{ kind: 'character', entityId }] })
  for (const { id } of nodes()) editor.updateImageGenerationTaskData(id, { status: 'complete', imageBlobHash: `sha256:${'1'.repeat(64)}` })
  assetPasses(editor).recoverImages(worldId)
  await vi.waitFor(async () => expect((await requireWorld(worldId)).propAssets).toHaveLength(1))
  expect((await requireWorld(worldId)).characters).toEqual([])
})

test('a name that the world refuses changes nothing, and one that it takes changes both', async () => {
  const { editor, worldId, generateAll } = await openScript()
  await generateAll()
  await expect(renameScriptAsset(editor, 'script', 'mara', 'lamp key')).rejects.toThrow('DUPLICATE_NAME')
  await renameScriptAsset(editor, 'script', 'mara', ' Old  Mara ')
  const readNames = async () => [
    readScriptData(editor, 'script')!.script!.shots[0]!.visualDescription,
    (await requireWorld(worldId)).characters[0]!.name,
  ]
  expect(await readNames()).toEqual(['Old Mara waits.', 'Old Mara'])
  for (const [step, name] of [
    [editor.undo, 'Mara'],
    [editor.redo, 'Old Mara'],
  ] as const) {
    step()
    assetPasses(editor).syncAssets()
    await expect.poll(readNames).toEqual([`${name} waits.`, name])
  }
})

test('a new name is that of the other looks and of their hat, too, and one undo takes it back from all', async () => {
  const coat = createSampleAsset({ ...mara, id: 'coat', name: 'Mara·red coat', persona: 'Mara' })
  const hat = createSampleAsset({ id: 'hat', kind: 'prop', name: 'Mara’s hat' })
  const shot = createSampleShot({ index: 1, visualDescription: 'Mara waits.', requiredAssetNames: ['Mara·red coat', 'Mara’s hat'] })
  const rows = [createSampleShot({ index: 2, visualDescription: 'Mara sits.', requiredAssetNames: ['Mara'] }), shot]
  const { editor, worldId, generateAll } = await openScript({
    script: createSampleScript(rows, { characters: [mara, coat], props: [hat] }),
  })
  await generateAll()
  const readNames = async () => [
    ...readScriptData(editor, 'script')!.script!.shots.flatMap(({ requiredAssetNames }) => requiredAssetNames),
    ...(await requireWorld(worldId)).characters.map(({ name }) => name),
    ...(await requireWorld(worldId)).props.map(({ name }) => name),
  ]
  const steps = [() => renameScriptAsset(editor, 'script', 'mara', 'Nora'), async () => editor.undo(), async () => editor.redo()]
  for (const [index, name] of ['Nora', 'Mara', 'Nora'].entries()) {
    await steps[index]!()
    editor.set({ activeWorld: await requireWorld(worldId) })
    assetPasses(editor).syncAssets()
    const named = [`${name}·red coat`, `${name}’s hat`]
    await expect.poll(readNames).toEqual([name, ...named, name, ...named])
  }
})

test('a new name that the canvas has already is not taken back by the World as it was read before', async () => {
  const { editor, worldId, generateAll } = await openScript()
  await generateAll()
  const { characters, ...world } = await requireWorld(worldId)
  editor.set({ activeWorld: { ...world, characters } })
  const readText = () => readScriptData(editor, 'script')!.script!.shots[0]!.visualDescription
  noteStoredChange({ scope: 'worlds' })
  const renamed = renameInStoryboard(editor.documentRef.current, 'script', new Map([['mara', 'Nora']]))
  editor.saveDocument(renamed, ignoredCanvasHistoryCommit('system.unspecified'))
  assetPasses(editor).syncAssets()
  expect(readText()).toBe('Nora waits.')
  queryClient.setQueryData(worldQueryKeys.detail(worldId), { ...world, characters: characters.map((one) => ({ ...one, name: 'Vera' })) })
  await expect.poll(readText).toBe('Vera waits.')
})

test('an earlier storyboard that comes back follows the names of the World, and changes none there', async () => {
  const { editor, worldId, generateAll } = await openScript()
  await generateAll()
  const earlier = editor.documentRef.current
  await renameScriptAsset(editor, 'script', 'mara', 'Nora')
  editor.set({ activeWorld: await requireWorld(worldId) })
  editor.saveDocument(earlier, ignoredCanvasHistoryCommit('system.unspecified'))
  assetPasses(editor).syncAssets()
  expect(readScriptData(editor, 'script')?.script).toMatchObject({
    characters: [{ name: 'Nora' }],
    shots: [{ visualDescription: 'Nora waits.' }],
  })
  expect((await requireWorld(worldId)).characters[0]?.name).toBe('Nora')
})

test("an uploaded picture takes the place of an asset's own, with or without a World, until it is undone", async () => {
  const { editor, worldId, generateAll } = await openScript()
  await generateAll()
  const readPicture = () => readScriptData(editor, 'script')?.script?.characters[0]?.imageBlobHash
  const upload = (digit: string) => replaceScriptAssetImage(editor, 'script', 'mara', { ...UPLOAD, blobHash: `sha256:${digit.repeat(64)}` })
  const readInWorld = async () => (await requireWorld(worldId)).characterAssets.map(({ blobHash }) => blobHash)
  await upload('1')
  const [first] = await readInWorld()
  await upload('2')
  expect(await readInWorld()).not.toEqual([first])
  editor.undo()
  await expect.poll(readInWorld).toEqual([first])

  editor.set(({ project }) => ({ project: { ...project, activeWorldId: null } }))
  const before = readPicture()
  await upload('3')
  expect(readPicture()).toContain('3')
  editor.undo()
  expect(readPicture()).toBe(before)
})

const UPLOAD = {
  ...{ kind: 'image', mimeType: 'image/png', sizeBytes: 1, fileName: 'mara.png', filePath: '', previewUrl: null },
  createdAt: '2026-01-01T00:00:00.000Z',
}
