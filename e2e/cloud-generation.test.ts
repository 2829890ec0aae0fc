import { expect, onTestFinished, test } from 'vitest'
import { startCloudStandIn, WELCOME_CREDITS } from '../stand-ins/cloud'
import { startTlsFront } from '../stand-ins/media/tls-front'
import { button, generate, openProject, readNode } from './generation-steps'
import { startKeychain } from './keychain'
import { signIn } from './sign-in'
import { startStudio } from './studio'

test('cloud runs survive the death of the program, submitted or only prepared, and each is charged once', async () => {
  const cloud = await startCloudStandIn()
  onTestFinished(() => cloud.close())
  const storage = await startTlsFront(cloud.origin)
  onTestFinished(() => storage.close())
  // Node reads this variable once, at the start of a process, so the certificate has to be there
  // from the first launch.
  const environment = { ...cloud.env, ...(await startKeychain()), NODE_EXTRA_CA_CERTS: storage.certificatePath }
  const studio = await startStudio({ environment })
  const { page } = studio
  const account = await signIn(page, cloud)
  await button(page, 'New project').click()

  const prompts = ['A quay at dawn', 'Gulls rise', 'The ferry leaves'] as const
  const underWay = { status: 'generating', generationTaskId: expect.stringMatching(/^gentask_/) }
  cloud.tasks.runningPolls = Infinity
  // Skipping one lets the first video through and stalls the second, which thus stays prepared but
  // not submitted: the `pending` below.
  cloud.faults.at('submit-video', { kind: 'stall' }, { skip: 1 })
  for (const [index, prompt] of prompts.entries()) {
    await generate(page, index === 0 ? 'Image' : 'Video', prompt)
    // The node must have its task id before the program is killed, even for the stalled video.
    await expect.poll(() => readNode(page, prompt)).toMatchObject(underWay)
  }
  await expect.poll(() => cloud.tasks.all.map(({ status }) => status)).toEqual(['processing', 'processing', 'pending'])
  studio.process.kill('SIGKILL')
  await studio.quit()

  // Both must be undone before the restart, or the runs would hang again.
  cloud.faults.clear()
  cloud.tasks.runningPolls = 0
  const restarted = (await startStudio({ environment, userDataFolder: studio.userDataFolder })).page
  await openProject(restarted)
  for (const prompt of prompts) await expect.poll(() => readNode(restarted, prompt)).toMatchObject({ status: 'complete', versions: 1 })
  // Equal lists of ids mean one charge for each task, in the order of the tasks.
  expect(cloud.ledger.charges.map(({ taskId }) => taskId)).toEqual(cloud.tasks.all.map(({ id }) => id))
  expect(cloud.tasks.all).toHaveLength(3)
  // 3 for the picture and 20 for each video: 43 credits in all.
  expect(cloud.credits.balance(account.id)).toBe(WELCOME_CREDITS - 3 - 20 - 20)

  // A push that is still under way would upload the picture that the cloud loses below.
  const readSyncStatus = async () => window.tovan!.sync.getEntityStatus('project', (await window.tovan!.localStore.listProjects())[0]!.id)
  await expect.poll(() => restarted.evaluate(readSyncStatus)).toBe('synced')
  // A signed upload needs a trusted certificate, which only a program of its own can be given.
  Object.assign(cloud.assets, { uploadWay: 'signed', storageOrigin: storage.origin })
  // The cloud forgets the picture while the program still has it, so naming it as a reference
  // calls for a new upload.
  const [picture] = cloud.assets.all.splice(
    cloud.assets.all.findIndex(({ facts }) => facts.kind === 'image'),
    1,
  )
  const request = {
    prompt: 'The quay at night',
    generationMode: 'cloud' as const,
    referenceImages: [{ blobHash: picture!.materializedAs }],
  }
  await restarted.evaluate((asked) => window.tovan!.capabilities.generateImage(asked), request)
  expect(cloud.requests.filter(({ step }) => step === 'storage-put')).toHaveLength(1)
})
