import { expect, onTestFinished, test, vi } from 'vitest'
import { startStandIns } from '../stand-ins'
import { readSampleStory } from '../stand-ins/sample-stories'
import { startKeychain } from './keychain'
import { startStudio } from './studio'

async function startWithStandIns() {
  const standIns = await startStandIns()
  onTestFinished(() => standIns.close())
  const environment = { ...standIns.env, ...(await startKeychain()) }
  const studio = await startStudio({ environment })
  // A call that fails counts as no version yet, so the wait goes on until one is answered.
  await vi.waitUntil(() => studio.page.evaluate(() => window.tovan!.capabilities.getVideoPromptComposerVersion().catch(() => '')))
  return { ...standIns, environment, studio, page: studio.page }
}

test('a story becomes a script, and its first shot a video that is paid once although the page is reloaded', async () => {
  const { page, media, ledger } = await startWithStandIns()
  const { script } = await page.evaluate(
    (sourceText) => window.tovan!.capabilities.generateScript({ prompt: '', sourceText, responseMode: 'text_parallel_pipeline' }),
    readSampleStory('en'),
  )
  // Sent twice with the same runId, which is how the second call finds the run of the first.
  const request = { prompt: script.shots[0]!.visualDescription, runId: 'run', resolution: '480p', durationSeconds: 4 } as const
  let finish = () => {}
  media.kie.faults.at('poll', { kind: 'stall', until: new Promise<void>((resolve) => (finish = resolve)) })
  // The promise is dropped with void. Waiting for it here would hang, because the provider is
  // stalled.
  await page.evaluate((input) => void window.tovan!.capabilities.generateVideo(input), request)
  // The reload has to come after the payment, or the test would not show that it is paid once.
  await vi.waitUntil(() => ledger.of({ service: 'kie' }).length > 0)

  await page.reload()
  await page.evaluate((input) => {
    const stages: string[] = []
    window.tovan!.capabilities.onVideoGenerationProgress(({ stage }) => stages.push(stage))
    // Kept on the window, so the page holds the promise while the test goes on. It is awaited
    // further down by its name.
    Object.assign(window, { outcome: window.tovan!.capabilities.generateVideo(input).then((video) => ({ video, stages })) })
  }, request)
  // Requests are answered in their order, so the second has joined by now.
  expect(await page.evaluate(() => window.tovan!.capabilities.hasVideoGenerationRun('run'))).toBe(true)
  // Released once the second call has joined, so both wait for the same video and the later stages
  // are still to be heard.
  finish()
  expect(await page.evaluate('outcome')).toMatchObject({
    video: { provider: 'kie', mimeType: 'video/mp4', durationSeconds: expect.closeTo(4, 0) },
    stages: expect.arrayContaining(['downloading', 'complete']),
  })
  expect(ledger.of({ service: 'kie' })).toHaveLength(1)
})

test("an asset's image that was paid for when the program was killed is attached after the restart", async () => {
  const { page, studio, environment, media, ledger } = await startWithStandIns()
  media.kie.faults.at('poll', { kind: 'stall' })
  const worldId = await page.evaluate(async () => {
    const { localStore, capabilities } = window.tovan!
    const world = await localStore.createWorld({ name: 'Harbour' })
    const character = await localStore.createCharacter(world.id, { name: 'Ann' })
    const assetEditorTarget = { worldId: world.id, entityId: character.id, kind: 'character' }
    // Listens before the image is ordered, so the stage can't be missed.
    const submitted = new Promise((resolve) =>
      capabilities.onImageGenerationProgress(({ stage }) => stage === 'submitted' && resolve(stage)),
    )
    // The image itself can't arrive while polling stalls, so the race ends when the order is
    // submitted. If the call fails first, the race fails with it and the test doesn't hang.
    await Promise.race([
      submitted,
      capabilities.generateImage({ prompt: 'Ann on the quay', runId: 'run', generationSource: { assetEditorTarget } }),
    ])
    return world.id
  })
  studio.process.kill('SIGKILL')
  await studio.quit()

  media.kie.faults.clear()
  const restarted = await startStudio({ environment, userDataFolder: studio.userDataFolder })
  // Nobody asks for the image again after the restart. It has to appear in the world by itself.
  const readImages = () => restarted.page.evaluate(async (id) => (await window.tovan!.localStore.getWorld(id))?.assetImageVersions, worldId)
  await expect.poll(readImages).toHaveLength(1)
  expect(ledger.of({ service: 'kie' })).toHaveLength(1)
})
