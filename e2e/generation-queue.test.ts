/*
 * Interrupts generations between payment and result, and checks that the result still arrives
 * without a second charge. Faults at the provider's polling hold an order open or lose it, and
 * meanwhile the page is reloaded, the program killed or the settings changed. The stored node
 * tells how far the work has come, and the ledger how often it was paid.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startStandIns } from '../stand-ins'
import { button, generate, openProject, readNode } from './generation-steps'
import { startKeychain } from './keychain'
import { startStudio } from './studio'

test('an image survives a reload and a video the death of the program after a change of settings, and each is paid once', async () => {
  const { env, ledger, media, close } = await startStandIns()
  onTestFinished(close)
  const environment = { ...env, ...(await startKeychain()) }
  const studio = await startStudio({ environment })
  const { page } = studio
  // A task id means that the provider has taken the order, while the status says that no result is
  // there yet.
  const polling = { status: 'generating', generationTaskId: expect.any(String) }
  await button(page, 'New project').click()

  let finishImage = () => {}
  // The poll hangs until finishImage is called. The promise hands out its own resolve, so the test
  // decides when.
  media.kie.faults.at('poll', { kind: 'stall', until: new Promise<void>((resolve) => (finishImage = resolve)) })
  await generate(page, 'Image', 'A quay at dawn')
  await expect.poll(() => readNode(page, 'A quay at dawn')).toMatchObject(polling)
  await page.reload()
  await openProject(page)
  // Released after the reload, so the image can't have been finished by the page that ordered it.
  finishImage()
  await expect.poll(() => readNode(page, 'A quay at dawn')).toMatchObject({ status: 'complete', versions: 1 })
  expect(ledger.charges).toHaveLength(1)

  await page.evaluate(() => window.tovan!.byok!.setRoute('video', 'volcengine'))
  media.ark.faults.at('poll', { kind: 'stall' })
  await generate(page, 'Video', 'Gulls rise')
  await expect.poll(() => readNode(page, 'Gulls rise')).toMatchObject(polling)
  // Key, address and route all change while the order is open. The video still has to come from
  // where it was ordered.
  await page.evaluate(async () => {
    const { byok } = window.tovan!
    await byok!.setProvider({ provider: 'volcengine', apiKey: 'another', baseUrl: 'https://elsewhere.example' })
    await byok!.setRoute('video', 'kie')
  })
  studio.process.kill('SIGKILL')
  await studio.quit()

  // This stall has no end of its own, so it is lifted before the program starts again.
  media.ark.faults.clear()
  const restarted = (await startStudio({ environment, userDataFolder: studio.userDataFolder })).page
  await openProject(restarted)
  await expect
    .poll(() => readNode(restarted, 'Gulls rise'))
    .toMatchObject({ status: 'complete', videoBlobHash: expect.any(String), versions: 1 })
  // One charge for the image and one for the video.
  expect(ledger.charges).toHaveLength(2)
})

test('a paid video that was lost sight of is fetched by the button of its node, and not ordered again', async () => {
  const { env, ledger, media, close } = await startStandIns()
  onTestFinished(close)
  const { page } = await startStudio({ environment: { ...env, ...(await startKeychain()) } })
  await page.evaluate(() => window.tovan!.byok!.setRoute('video', 'volcengine'))
  await button(page, 'New project').click()

  media.ark.faults.at('poll', { kind: 'fail', status: 400 })
  await generate(page, 'Video', 'Gulls rise')
  // The failed node keeps its task id, which is what tells the existing order apart from a new
  // one.
  await expect.poll(() => readNode(page, 'Gulls rise')).toMatchObject({ status: 'failed', generationTaskId: expect.any(String) })
  await button(page, 'Fetch the result').first().click()
  await expect.poll(() => readNode(page, 'Gulls rise')).toMatchObject({ status: 'complete', versions: 1 })
  expect(ledger.charges).toHaveLength(1)
})
