import { expect, onTestFinished, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createLighthouseScript } from '#schema/scripts/sample-scripts'
import { startStandIns } from '../stand-ins'
import { connectAgent, endpointEnvironment } from './agent-client'
import { ask, chooseCreateMode, panelOf } from './assistant-dock'
import { button } from './generation-steps'
import { startKeychain } from './keychain'
import { startStudio } from './studio'

/**
 * Used as the character's description, and later searched for in the World and in the orders sent
 * out, to prove that the script's words arrive there.
 */
const LOOK = 'A grey braid and a yellow oilskin'

const lighthouse = createLighthouseScript()
/**
 * Makes every shot ask for the same assets. The names have to equal those of the assets in the
 * script.
 */
const showInEach = (...requiredAssetNames: string[]) => lighthouse.shots.map((shot) => ({ ...shot, requiredAssetNames }))

const script = {
  ...lighthouse,
  shots: showInEach('Mara', 'Lamp room', 'Lamp key'),
  characters: [createSampleAsset({ id: 'mara', name: 'Mara', summary: 'The keeper of the light', visualDescription: LOOK })],
  scenes: [createSampleAsset({ id: 'room', kind: 'scene', name: 'Lamp room', summary: 'A round room of glass and brass' })],
  props: [createSampleAsset({ id: 'key', kind: 'prop', name: 'Lamp key', summary: 'A worn brass key' })],
}
const canvas = createSampleDocument([
  createSampleWindow({ id: 'script', type: 'script', x: 700, y: 140, width: 569, height: 400, data: { status: 'succeeded', script } }),
])

test("a script's assets join a World with one paid picture each, and their nodes follow it", async () => {
  const { env, ledger, media, close } = await startStandIns()
  onTestFinished(close)
  const { page } = await startStudio({ environment: { ...env, ...(await startKeychain()) } })
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const dialog = page.getByRole('dialog')
  const card = (name: string) => dialog.locator(`[data-marquee-item-id] [role=button][aria-label="${name}"]`)
  const ids = await page.evaluate(async (document) => {
    const store = window.tovan!.localStore
    const [project, world] = [await store.createProject('The Keeper'), await store.createWorld({ name: 'Harbour' })]
    await store.saveCanvasDocument(project.id, document)
    return { projectId: project.id, worldId: world.id }
  }, canvas)
  const readWorld = () => page.evaluate(async (id) => (await window.tovan!.localStore.getWorld(id))!, ids.worldId)
  const readCanvas = () =>
    page.evaluate(async (id) => (await window.tovan!.localStore.getCanvasDocument(id)) as CanvasDocument, ids.projectId)
  // The nodes come in document order, which the tests below rely on: character, scene, prop. Index
  // 2 is therefore the lamp key.
  const readNodes = async () => (await readCanvas()).windows.filter(({ type }) => type === 'world-asset')
  async function openAssets() {
    const project = page.getByText('The Keeper').first()
    await project.waitFor()
    // After a reload the canvas may already be open, where the project's name is shown as well.
    // The visibility check doesn't wait, so the name is awaited first.
    if (!(await button('Add a node').isVisible())) await project.click()
    await button('Open storyboard').click()
    await dialog.getByRole('tab', { name: /Assets/ }).click()
  }

  let finishImages = () => {}
  // Holds one poll for each of the three pictures. The promise's function runs at once, so
  // `finishImages` is the real release before anything is clicked. The stall has to be set before
  // the order goes out.
  media.kie.faults.at('poll', { kind: 'stall', until: new Promise<void>((resolve) => (finishImages = resolve)) }, { times: 3 })
  await openAssets()
  await dialog.getByRole('button', { name: 'Generate all assets' }).click()
  await button('Harbour').click({ position: { x: 60, y: 40 } })
  await button('Use this World').click()
  const polling = { data: { imageGeneration: { generationTaskId: expect.any(String) } } }
  // The nodes must carry their task ids before the reload, as these are what lets the page find
  // the running tasks again.
  await expect.poll(readNodes).toMatchObject([polling, polling, polling])

  // Reloads while the three pictures are still being made. The new page has to pick up these tasks
  // and not order again, which the count of three charges further down confirms.
  await page.reload()
  await openAssets()
  finishImages()
  // The first window is the script's node, the only one in the prepared canvas; the asset nodes
  // were added after it.
  await expect.poll(async () => (await readCanvas()).windows[0]?.data.assetPreparationStatus).toBe('succeeded')
  const world = await readWorld()
  expect([...world.characterAssets, ...world.sceneAssets, ...world.propAssets]).toHaveLength(3)
  expect(world.characters).toMatchObject([{ name: 'Mara', dna: { visualDescription: LOOK } }])
  expect((await readCanvas()).groups.map(({ title }) => title)).toEqual(['Characters · 1', 'Scenes · 1', 'Props · 1'])

  await page.evaluate((id) => window.tovan!.localStore.updateCharacter(id, { name: 'Old Mara' }), world.characters[0]!.id)
  await card('Old Mara').waitFor()
  // The rename was made in the World, not on the canvas, so the node's title has to follow by
  // itself.
  await expect.poll(async () => (await readNodes()).map(({ title }) => title)).toEqual(['Old Mara', 'Lamp room', 'Lamp key'])

  for (const takeBack of [() => button('Undo').last().click(), () => page.keyboard.press('Control+z')]) {
    const notice = page.getByText('Assets deleted: 1')
    // The notice of the first round must be gone, or the wait after the second deletion would be
    // met by the old one.
    await notice.waitFor({ state: 'detached' })
    await card('Lamp key').press('Space')
    await page.keyboard.press('Delete')
    await page
      .getByRole('alertdialog')
      .getByRole('button', { name: /^Delete/ })
      .click()
    await notice.waitFor()
    expect((await readWorld()).props).toEqual([])
    await takeBack()
    await card('Lamp key').locator('img').waitFor()
    // The node stays on the canvas throughout; its availability tells whether its asset is there
    // again.
    await expect.poll(async () => (await readNodes())[2]?.data.availability).toBe('available')
  }
  // Two deletions and two undos have bought nothing: the old picture comes back with the asset.
  expect(ledger.charges).toHaveLength(3)

  const keyNode = (await readNodes())[2]!.id
  const key = { kind: 'prop', entityId: (await readWorld()).props[0]!.id } as const
  // This time the deletion isn't undone, so the next order has to make the lamp key anew.
  await page.evaluate((deletion) => window.tovan!.localStore.deleteWorldAssets(deletion), { worldId: ids.worldId, assets: [key] })
  await dialog.getByRole('button', { name: 'Generate all assets' }).click()
  await expect.poll(async () => (await readWorld()).propAssets.length).toBe(1)
  await card('Lamp key').locator('img').waitFor()
  const entityId = (await readWorld()).props[0]?.id
  // The World has a new prop with a new id, and the old node is tied to it instead of a second
  // node being added.
  await expect.poll(readNodes).toMatchObject([{}, {}, { id: keyNode, data: { entityId, availability: 'available' } }])
  // Only the missing picture is bought: 3 + 1 = 4.
  expect(ledger.charges).toHaveLength(4)
})

test('a person who changes has one face: the changed look is drawn once the first one is there, and from it', async () => {
  const { env, media, close } = await startStandIns()
  onTestFinished(close)
  const { page } = await startStudio({ environment: { ...env, ...(await startKeychain()) } })
  // The changed look stands first in the list, so drawing in list order would begin with the wrong
  // one. The shared persona is what marks both as one person.
  const looks = [
    createSampleAsset({ id: 'curls', name: 'Mara·cropped curls', persona: 'Mara', visualDescription: 'Cropped curls' }),
    createSampleAsset({ id: 'mara', name: 'Mara', persona: 'Mara', visualDescription: LOOK }),
  ]
  const document = createSampleDocument(
    canvas.windows.map((window) => ({
      ...window,
      data: {
        ...window.data,
        script: { ...script, characters: looks, scenes: [], props: [], shots: showInEach('Mara', 'Mara·cropped curls') },
      },
    })),
  )
  await page.evaluate(async (changed) => {
    const store = window.tovan!.localStore
    const [project, world] = [await store.createProject('The Keeper'), await store.createWorld({ name: 'Harbour' })]
    // With a World already active for the project, the order below goes out without the choice of
    // a World.
    await store.setProjectActiveWorldId(project.id, world.id)
    await store.saveCanvasDocument(project.id, changed)
  }, document)
  // Gives the orders as JSON text, in the order in which they were sent, so that prompt and input
  // pictures can be searched together.
  const orders = () => media.kie.requests.filter(({ step }) => step === 'submit').map(({ json }) => JSON.stringify(json))

  let finishFirst = () => {}
  media.kie.faults.at('poll', { kind: 'stall', until: new Promise<void>((resolve) => (finishFirst = resolve)) })
  await page.getByText('The Keeper').first().click()
  await page.getByRole('button', { name: 'Open storyboard', exact: true }).click()
  await page
    .getByRole('dialog')
    .getByRole('tab', { name: /Assets/ })
    .click()
  await page.getByRole('dialog').getByRole('button', { name: 'Generate all assets' }).click()
  await expect.poll(() => media.kie.requests.at(-1)?.step).toBe('poll')
  // A poll as the latest request means that the first picture is ordered but not finished. The
  // second look must not have been ordered by then.
  expect(orders()).toEqual([expect.stringContaining(LOOK)])
  finishFirst()
  await expect.poll(orders).toHaveLength(2)
  // The first picture goes along as an input, and the prompt names it. The quotes around the name
  // are escaped because the order is JSON text.
  expect(orders()[1]).toMatch(/@image1 is the same person in another look \\"Mara\\".*"input_urls":\["http/)
})

test('a picture is bought once, whichever of the user, an agent and the assistant orders it while another has it made', async () => {
  const { env, ledger, media, textModel, close } = await startStandIns()
  onTestFinished(close)
  const { page } = await startStudio({ environment: { ...env, ...(await startKeychain()), ...(await endpointEnvironment()) } })
  // Mara and the lamp room exist in the World from the start, without pictures; the lamp key
  // doesn't. That leaves one asset for each of the three who order.
  const ids = await page.evaluate(async (document) => {
    const store = window.tovan!.localStore
    const style = { profiles: [{ id: 'main', name: 'Ink', stylePrompt: 'Ink wash' }] }
    const [project, world] = [await store.createProject('The Keeper'), await store.createWorld({ name: 'Harbour', style })]
    await store.setProjectActiveWorldId(project.id, world.id)
    await store.saveCanvasDocument(project.id, document)
    const [mara, room] = [await store.createCharacter(world.id, { name: 'Mara' }), await store.createScene(world.id, { name: 'Lamp room' })]
    return { projectId: project.id, worldId: world.id, mara: mara.id, room: room.id }
  }, canvas)
  const { projectId, worldId } = ids
  const orderOf = (kind: string, entityId: string) => ({ projectId, worldId, targetAsset: { kind, entityId } })
  const { url, token } = await page.evaluate(() => window.tovan!.settings.createAssistantAccess())
  const call = await connectAgent({ url, headers: { Authorization: `Bearer ${token}` } })
  let finishImages = () => {}
  // The three pictures stay in the making through all the orders below, so that each repeated
  // order meets a running task.
  media.kie.faults.at('poll', { kind: 'stall', until: new Promise<void>((resolve) => (finishImages = resolve)) }, { times: 3 })

  await page.getByText('The Keeper').first().click()
  await button(page, 'Assistant').click()
  await chooseCreateMode(page)
  // The replies are set before the question is asked: first the tool call that orders the picture,
  // then the closing words.
  textModel.assistant.script(
    { calls: [{ name: 'submit_image_generation', args: orderOf('character_sheet', ids.mara) }] },
    { text: 'Mara is being drawn.' },
  )
  await ask(page, 'Draw Mara')
  await panelOf(page).getByText('Mara is being drawn.').waitFor()
  await call('submit_image_generation', orderOf('scene_ref', ids.room))
  // The assistant's order is still running, so the agent's order for the same picture is refused,
  // and the message names the running task.
  await expect(call('submit_image_generation', orderOf('character_sheet', ids.mara))).rejects.toThrow(
    /picture of Mara made, by task generation_task_/,
  )
  await button(page, 'Close').click()
  // The canvas may still show what the assistant has made.
  await page.keyboard.press('Control+0')
  await button(page, 'Open storyboard').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('tab', { name: /Assets/ }).click()
  // The storyboard shows what others have ordered: Mara by the assistant and the lamp room by the
  // agent.
  await expect.poll(() => dialog.getByText('Generating image').count()).toBe(2)
  await dialog.getByRole('button', { name: 'Generate all assets' }).click()
  // Generating all adds just the lamp key: 2 + 1 = 3 orders.
  await expect.poll(() => ledger.of({ step: 'submit' })).toHaveLength(3)
  // The key enters the World through the user's order, so its id can't be read any earlier.
  const key = (await call('get_world', { worldId })).props[0].id
  await expect(call('submit_image_generation', orderOf('prop_ref', key))).rejects.toThrow(
    'The user is already having the picture of Lamp key made',
  )
  finishImages()
  const readWorld = () => page.evaluate(async (id) => (await window.tovan!.localStore.getWorld(id))!, worldId)
  // Gathers the pictures of characters, scenes and props from all the World's lists by their role,
  // and waits until there are three.
  await expect
    .poll(async () =>
      Object.values(await readWorld())
        .flat()
        .filter((item) => item.role === 'character_sheet' || item.role === 'reference'),
    )
    .toHaveLength(3)
  // Counted again once the pictures are there, so that an order sent late would show up too.
  expect(ledger.of({ step: 'submit' })).toHaveLength(3)
})
