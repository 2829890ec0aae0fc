import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { VideoGenerationRequest } from '#schema/generation/media-requests'
import { startStandIns } from '../stand-ins'
import { startKeychain } from './keychain'
import { type Studio, startStudio } from './studio'

const VIDEO = { prompt: 'Shot 2: the ferry leaves.', generationMode: 'local_byok', durationSeconds: 4, resolution: '480p' } as const

async function startWithProviders() {
  const standIns = await startStandIns()
  onTestFinished(() => standIns.close())
  const environment = { ...standIns.env, ...(await startKeychain()) }
  return { ...standIns, environment, studio: await startStudio({ environment }) }
}

function generateVideo({ page }: Studio, request: VideoGenerationRequest) {
  return page.evaluate((input) => window.tovan!.capabilities!.generateVideo(input), request)
}

test('a generated picture becomes the reference of a video at each provider', async () => {
  const { studio, ledger } = await startWithProviders()
  const { blobHash } = await studio.page.evaluate(() =>
    window.tovan!.capabilities!.generateImage({ prompt: 'A ferry', generationMode: 'local_byok' }),
  )
  for (const provider of ['kie', 'volcengine', 'runway'] as const) {
    await studio.page.evaluate((id) => window.tovan!.byok!.setRoute('video', id), provider)
    const video = await generateVideo(studio, { ...VIDEO, referenceImages: [{ blobHash }] })
    expect(video).toMatchObject({ provider, durationSeconds: 4, generationSource: { referenceMediaCount: 1 } })
  }
  expect(ledger.charges.map(({ service }) => service)).toEqual(['kie', 'kie', 'ark', 'runway'])
})

test('a video that was paid for when the program was killed is fetched after the next start', async () => {
  const { studio, media, ledger, environment } = await startWithProviders()
  const { userDataFolder } = studio
  media.kie.faults.at('poll', { kind: 'stall' })
  const resumeTaskId = await studio.page.evaluate(
    (request) =>
      new Promise<string | undefined>((resolve, reject) => {
        const { generateVideo, onVideoGenerationProgress } = window.tovan!.capabilities!
        onVideoGenerationProgress(({ stage, taskId }) => stage === 'submitted' && resolve(taskId))
        generateVideo(request).catch(reject)
      }),
    VIDEO,
  )
  await expect.poll(() => media.kie.requests.at(-1)?.step).toBe('poll')
  studio.process.kill('SIGKILL')
  await studio.quit()

  const video = await generateVideo(await startStudio({ userDataFolder, environment }), { ...VIDEO, resumeTaskId })
  expect(video.sizeBytes).toBeGreaterThan(1_000_000)
  expect(ledger.charges).toHaveLength(1)
  const files = readdirSync(userDataFolder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const ours = files.map(({ parentPath, name }) => join(parentPath, name)).filter((path) => /byok-providers|logs|sqlite3/.test(path))
  expect(ours.filter((path) => readFileSync(path).includes(media.kie.env.KIE_API_KEY))).toEqual([])
})
