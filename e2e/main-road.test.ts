import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { probeVideoFrameMetadata } from '../main/media/probe-media'
import { decodeMedia } from '../main/media/test-media'
import { type StandIns, startStandIns, withoutRealKeys } from '../stand-ins'
import { button } from './generation-steps'
import { startKeychain } from './keychain'
import { dialogButton, prepareShots, readCanvas, readStatuses, WAITING, writeStoryboard } from './main-road'
import { signIn } from './sign-in'
import { newUserDataFolder, type Studio, startStudio } from './studio'

const LONG = { timeout: 400_000 }
// Other systems bring their own dialogs.
const onLinux = test.runIf(process.platform === 'linux')

onLinux('a newcomer with own keys gets from a chapter to a film, and pays once for each picture and clip', LONG, async () => {
  const standIns = await startStandIns()
  onTestFinished(standIns.close)
  const { KIE_UPLOAD_BASE_URL } = standIns.media.kie.env
  const studio = await startStudio({
    withoutFolder: true,
    environment: { ...withoutRealKeys(), ...(await startKeychain()), KIE_UPLOAD_BASE_URL },
  })
  const folder = await chooseFolder(studio)
  await enterKeys(studio.page, standIns)

  const { assetCount, shotSeconds } = await makeFilm(studio, folder)

  const paid = (unit: 'images' | 'seconds' | 'tokens') => standIns.ledger.of({ unit })
  expect(paid('images').map(({ amount }) => amount)).toEqual(Array(assetCount).fill(1))
  const ascending = (amounts: number[]) => amounts.toSorted((first, second) => first - second)
  expect(ascending(paid('seconds').map(({ amount }) => amount))).toEqual(ascending(shotSeconds))
  const [keyTest, script, prompts] = ['other', ['storyboard', 'assets', 'asset-audit', 'grouping'], shotSeconds.map(() => 'optimize')]
  expect(
    paid('tokens')
      .map(({ step }) => step)
      .toSorted(),
  ).toEqual([keyTest, ...script, ...prompts].toSorted())
})

onLinux('the same film is made on cloud credits', LONG, async () => {
  const { cloud, ledger, close } = await startStandIns()
  onTestFinished(close)
  const studio = await startStudio({ withoutFolder: true, environment: { ...withoutRealKeys(), ...cloud.env, ...(await startKeychain()) } })
  const account = await signIn(studio.page, cloud)
  const balance = cloud.credits.balance(account.id)
  const folder = await chooseFolder(studio)

  const { assetCount, shotSeconds, confirmedPrice } = await makeFilm(studio, folder)

  const sum = (charges: { amount: number }[]) => charges.reduce((total, { amount }) => total + amount, 0)
  expect(ledger.of({ step: 'submit-image' })).toHaveLength(assetCount)
  expect(ledger.of({ step: 'submit-video' })).toHaveLength(shotSeconds.length)
  expect(sum(ledger.of({ step: 'submit-video' }))).toBe(confirmedPrice)
  expect(balance - cloud.credits.balance(account.id)).toBe(sum(ledger.charges))
})

async function chooseFolder({ page, chooseInFolderDialogs }: Studio): Promise<string> {
  const folder = newUserDataFolder()
  const readState = () => page.evaluate(() => window.tovan!.localStore.getLocalWorkspaceFolder())
  await expect.poll(readState, WAITING).toMatchObject({ initializing: false })
  chooseInFolderDialogs(folder)
  await button(page, 'New project').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Choose a folder' }).click()
  await expect.poll(readState, WAITING).toMatchObject({ writable: true, status: 'ready' })
  return folder
}

async function enterKeys(page: Page, { textModel, media: { kie } }: StandIns) {
  async function enter({ baseUrl, apiKey }: { baseUrl: string; apiKey: string }) {
    await page.getByLabel('Service address', { exact: true }).fill(baseUrl)
    await page.getByLabel('API key', { exact: true }).fill(apiKey)
    await button(page, 'Save and test').click()
    await page.getByText('The test passed.').waitFor()
  }
  await button(page, 'Settings').click()
  await page.getByRole('tab', { name: 'Own keys' }).click()
  await enter(textModel.configFor('gemini'))
  for (const name of [/^Images/, /^Videos/]) {
    await page.getByRole('button', { name }).click()
    await button(page, 'Use Kie').click()
    await enter({ baseUrl: kie.origin, apiKey: kie.env.KIE_API_KEY })
  }
  await button(page, 'Home').click()
}

async function makeFilm({ page, chooseInDialogs }: Studio, workspaceFolder: string) {
  await writeStoryboard(page)
  const { shots, characters, scenes, props } = (await prepareShots(page)).data.script!
  expect(shots.length).toBeGreaterThan(1)

  await dialogButton(page, 'Generate videos').click()
  const generate = button(page, `Generate (${shots.length})`)
  await generate.click({ trial: true })
  const [confirmedPrice] = await page
    .getByRole('dialog', { name: 'Generate shot videos' })
    .getByTitle(/^Estimated/)
    .allTextContents()
  await generate.click()
  await expect.poll(() => readStatuses(page), WAITING).toEqual(shots.map(() => 'complete'))

  const film = join(newUserDataFolder(), 'film.mp4')
  chooseInDialogs(film)
  await page.keyboard.press('Control+0')
  await page.locator('[data-canvas-window]').filter({ hasText: 'Open the cutting room' }).dblclick()
  await button(page, 'Export film').click()
  await page.getByText(`Film saved as ${film}`).waitFor(WAITING)

  const { videos } = await readCanvas(page)
  const files = findVideos(workspaceFolder)
  const clips = shots.map(({ id }) => {
    const { videoBlobHash, editorialDurationSeconds } = videos.find(({ data }) => data.sourceScriptShotId === id)!.data
    return { file: files.get(videoBlobHash!)!, seconds: editorialDurationSeconds! }
  })
  await expectClipsInOrder(film, clips)
  const shotSeconds = await Promise.all(clips.map(async ({ file }) => Math.round(await readSeconds(file))))
  return { assetCount: characters.length + scenes.length + props.length, shotSeconds, confirmedPrice: Number(confirmedPrice) }
}

/** By their hashes. */
function findVideos(folder: string): Map<string, string> {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).flatMap((name) =>
    name.endsWith('.mp4') ? join(folder, name) : [],
  )
  return new Map(paths.map((path) => [`sha256:${createHash('sha256').update(readFileSync(path)).digest('hex')}`, path]))
}

/** Each for as long as its shot was planned, although a provider makes nothing shorter than some seconds. */
async function expectClipsInOrder(film: string, clips: { file: string; seconds: number }[]) {
  const pictures = clips.map(({ file }) => readPicture(file, 0.3))
  let start = 0
  for (const [index, { seconds }] of clips.entries()) {
    const shown = readPicture(film, start + 0.3)
    const distances = pictures.map((picture) => picture.reduce((sum, level, at) => sum + Math.abs(level - shown[at]!), 0))
    expect(distances.indexOf(Math.min(...distances)), `the clip at ${start} s`).toBe(index)
    expect(readLoudness(film, start + 0.3), `the sound at ${start} s`).toBeGreaterThan(1000)
    start += seconds
  }
  expect(await readSeconds(film)).toBeCloseTo(start, 0)
}

const readSeconds = async (file: string) => (await probeVideoFrameMetadata(file)).durationSeconds!

const readPicture = (file: string, seconds: number) =>
  decodeMedia(file, '-ss', `${seconds}`, ...'-frames:v 1 -vf scale=64:36 -pix_fmt rgb24 -f rawvideo'.split(' '))

function readLoudness(file: string, seconds: number): number {
  const sound = decodeMedia(file, '-ss', `${seconds}`, ...'-t 0.5 -ac 1 -ar 8000 -f s16le'.split(' '))
  return Math.max(...new Int16Array(new Uint8Array(sound).buffer))
}
