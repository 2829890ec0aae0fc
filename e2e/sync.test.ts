import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { readTaskStanding } from '#schema/canvas/generation-state/index'
import { startCloudStandIn } from '../stand-ins/cloud'
import { button, generate, openProject, readNode } from './generation-steps'
import { startKeychain } from './keychain'
import { answerSignIn, signIn } from './sign-in'
import { startStudio } from './studio'

/** Well under the minute after which the program pulls by itself. */
const PULLING = { interval: 1000 }

const listProjects = (page: Page) => page.evaluate(() => window.tovan!.localStore.listProjects())

const COME_TO_FRONT = `for (const type of ['blur', 'focus']) {
  document.hasFocus = () => type === 'focus'
  dispatchEvent(new Event(type))
}`

/** The program pulls when its window comes to the front. It watches for that from a world of its own, apart from the page's scripts. */
async function pullAndList(page: Page) {
  const session = await page.context().newCDPSession(page)
  const worlds = new Map<string, number>()
  session.on('Runtime.executionContextCreated', ({ context }) => worlds.set(context.name, context.id))
  await session.send('Runtime.enable')
  expect([...worlds.keys()]).toContain('tovan-window')
  await session.send('Runtime.evaluate', { expression: COME_TO_FRONT, contextId: worlds.get('tovan-window') })
  await session.detach()
  return listProjects(page)
}

test('a world and a project with its media arrive on a second device, which neither pays for the first nor sends them back', async () => {
  const cloud = await startCloudStandIn()
  onTestFinished(() => cloud.close())
  const start = async () => startStudio({ environment: { ...cloud.env, ...(await startKeychain()) } })
  const [{ page: home }, { page: studio }] = await Promise.all([start(), start()])
  // Without a graphics card, what moves on a generating node takes a whole processor.
  for (const page of [home, studio]) await page.emulateMedia({ reducedMotion: 'reduce' })

  // The badge asks for the account by itself.
  await home.evaluate(() => window.tovan!.localStore.createWorld({ name: 'Harbour' }))
  await button(home, 'Harbour').click({ position: { x: 60, y: 40 } })
  await button(home, 'Only on this device').click()
  await button(home, 'Create personal copy').click()
  await answerSignIn(home, cloud)
  await expect.poll(() => cloud.synced.history).toMatchObject([{ payload: { bundle: { world: { name: 'Harbour' } } } }])

  await button(home, 'Home').click()
  await button(home, 'New project').click()
  await generate(home, 'Image', 'A quay at dawn')
  await expect.poll(() => readNode(home, 'A quay at dawn')).toMatchObject({ status: 'complete' })
  await generate(home, 'Video', 'Gulls rise')
  await expect.poll(() => readNode(home, 'Gulls rise')).toMatchObject({ status: 'complete' })
  cloud.tasks.runningPolls = Infinity
  await generate(home, 'Video', 'The ferry leaves')
  const { id } = (await listProjects(home))[0]!
  await expect.poll(() => cloud.tasks.all).toHaveLength(3)
  await expect.poll(() => JSON.stringify(cloud.synced.latest(id))).toContain(cloud.tasks.all[2]!.id)

  await signIn(studio, cloud)
  await button(studio, 'Harbour').click({ position: { x: 60, y: 40 } })
  await studio.getByRole('status').filter({ hasText: 'Synced' }).waitFor()
  await button(studio, 'Home').click()
  await openProject(studio)
  // The newest card lies over it.
  await button(studio, 'Play').first().dispatchEvent('click')
  await expect.poll(() => studio.locator('video').evaluate((video: HTMLVideoElement) => video.currentTime)).toBeGreaterThan(0)
  expect(readTaskStanding((await readNode(studio, 'The ferry leaves'))!)).toBe('unclear')
  await studio.getByText('Another device is making this').first().waitFor()

  // The clip that the first device paid for arrives in the open canvas.
  cloud.tasks.runningPolls = 0
  const readFerry = () => pullAndList(studio).then(() => readNode(studio, 'The ferry leaves'))
  await expect.poll(readFerry, PULLING).toMatchObject({ status: 'complete' })

  // The project's folder on the second device doesn't bring it back.
  await button(home, 'Home').click()
  await home.evaluate((projectId) => window.tovan!.localStore.deleteProject(projectId), id)
  await expect.poll(() => pullAndList(studio), PULLING).not.toContainEqual(expect.objectContaining({ id }))
  await expect.poll(() => studio.evaluate(() => window.tovan!.localStore.listLocalRecycleBinItems())).toHaveLength(1)

  const senders = cloud.requests.filter(({ step }) => step === 'sync-push').map(({ json }) => json.client_id)
  expect([new Set(senders).size, cloud.tasks.all.length]).toEqual([1, 3])
})

test('a file that the cloud refuses keeps nothing else of its project there, and the project says so', async () => {
  const cloud = await startCloudStandIn()
  onTestFinished(() => cloud.close())
  // What the cloud has made itself it would not have to be sent.
  cloud.faults.at('asset-lookup', { kind: 'fail', status: 404 }, { times: Infinity })
  cloud.faults.at('library-init', { kind: 'fail', status: 413 }, { times: Infinity })
  const { page } = await startStudio({ environment: { ...cloud.env, ...(await startKeychain()) } })
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await signIn(page, cloud)
  await button(page, 'New project').click()
  await generate(page, 'Image', 'A quay at dawn')
  await page.getByText('Some files of this project can’t reach your other devices.').waitFor()
  const { id } = (await listProjects(page))[0]!
  expect(JSON.stringify(cloud.synced.latest(id)?.payload.canvas)).toContain('A quay at dawn')
})

test('who wrote what another device has replaced unread hears of it, and gets it back from the notice', async () => {
  const cloud = await startCloudStandIn()
  onTestFinished(() => cloud.close())
  const start = async () => startStudio({ environment: { ...cloud.env, ...(await startKeychain()) } })
  const [{ page: home }, { page: studio }] = await Promise.all([start(), start()])
  for (const page of [home, studio]) await signIn(page, cloud)
  const worldId = await home.evaluate(async () => {
    const store = window.tovan!.localStore
    const { id } = await store.createWorld({ name: 'Harbour' })
    await store.createCharacter(id, { name: 'Lin', dna: { visualDescription: 'Red coat' }, status: 'ready' })
    return id
  })
  const readLook = (page: Page) =>
    page.evaluate(async (id) => (await window.tovan!.localStore.getWorld(id))?.characters[0]?.dna.visualDescription, worldId)
  const pullLook = (page: Page) => pullAndList(page).then(() => readLook(page))
  await expect.poll(() => pullLook(studio), PULLING).toBe('Red coat')

  const open = (page: Page) => button(page, 'Harbour').click({ position: { x: 60, y: 40 } })
  await open(studio)
  await button(studio, 'Lin').click()
  await studio.getByRole('textbox', { name: 'Appearance', exact: true }).fill('Grey coat')
  await home.evaluate(async (id) => {
    const store = window.tovan!.localStore
    const lin = (await store.getWorld(id))!.characters[0]!
    await store.updateCharacter(lin.id, { dna: { ...lin.dna, visualDescription: 'Red coat, wet' } })
  }, worldId)
  await expect.poll(() => pullLook(studio), PULLING).toBe('Red coat, wet')
  await button(studio, 'Save').click()
  await expect.poll(() => pullLook(home), PULLING).toBe('Grey coat')

  await open(home)
  await home.getByText('Changed on another computer: “Lin”').waitFor()
  await button(home, 'Bring back').click()
  await expect.poll(() => readLook(home)).toBe('Red coat, wet')
})
