import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestCloud } from '../cloud/test-cloud'
import { openTestTools } from '../production-tools/test-tools'
import { withDesktopExecutionScope } from '../store'
import type { RemoteAssistantRegistration } from './relay-api'
import { createRemoteTools } from './remote-tools'
import { shareRemoteArtifact } from './share-artifact'

/** The tools of an assistant that pays with credits and may share outputs, over a film that the user made. */
async function openCloudGrant() {
  const { store, provider, user, sent, addPicture } = await openTestCloud()
  const folder = store.repositories.workspaces.ensureLocal('folder')
  store.activateLocalWorkspace(folder.id)
  await store.defaultVoices.initializeDefaultVoiceAssets(join(import.meta.dirname, '../../resources/default-voices'))
  const { services, call, createFilm } = await openTestTools({ store, cloud: provider })
  const grant = { ownerId: user.id, workspaceId: store.creationWorkspace().id }
  const registration = { ...grant, baseUrl: 'https://relay.test', input: grant, credential: { device_token: 'device-token' } }
  const storage = { uploadUrl: 'https://storage.test/put', requests: [] as string[] }
  const shareContext = {
    store,
    registration: registration as unknown as RemoteAssistantRegistration,
    isCurrent: () => true,
    fetch: async (url: unknown) => (storage.requests.push(String(url)), Response.json({ url: 'https://storage.test/link' })),
    account: {
      async requestCloudApi(_method: string, path: string, body?: unknown) {
        storage.requests.push(path)
        return { created: true, asset: { id: 'asset', ...(body as object) }, upload: { method: 'PUT', url: storage.uploadUrl } }
      },
    },
  }
  const tools = await createRemoteTools(services, {
    ...grant,
    route: 'cloud',
    shareAsset: (hash) => shareRemoteArtifact(shareContext, hash),
  })
  onTestFinished(() => tools.close())
  const quote = (name: string, args: Record<string, unknown>) => tools.quote(name, tools.prepare(name, args))
  async function run(name: string, args: Record<string, unknown>) {
    const { caps } = await quote(name, args)
    const scope = { ...grant, remoteCommandId: 'command', remoteCreditCap: caps[0], remoteCreditCaps: caps }
    return JSON.stringify(await withDesktopExecutionScope(scope, () => tools.call(name, args)))
  }
  return { store, folder, sent, addPicture, call, storage, quote, run, film: await createFilm() }
}

test('each item of a cloud batch is priced alone and sent under its own cap; what has no price is refused', async () => {
  const { store, sent, quote, run, film } = await openCloudGrant()
  const items = [4, 6].map((durationSeconds, index) => {
    return { projectId: film.projectId, shotId: film.shotIds[index], prompt: 'Gulls rise', resolution: '480p', durationSeconds }
  })
  expect(await quote('submit_video_generation_batch', { items })).toEqual({ credits: 20, caps: [8, 12] })
  expect(await quote('submit_image_generation', { prompt: 'A lamp', resolution: '2K', operationId: 'one' })).toEqual({
    credits: 3,
    caps: [3],
  })
  expect((await quote('generate_script', { prompt: 'A keeper' })).credits).toBeGreaterThan(0)
  for (const name of ['generate_script', 'submit_image_generation']) {
    await expect(quote(name, { prompt: 'A keeper', modelId: 'unlisted' })).rejects.toThrow('REMOTE_CLOUD_QUOTE_REQUIRED')
  }

  expect(await run('submit_video_generation_batch', { items })).toContain('taskIds')
  const tasks = () => store.tasks.listGenerationTasks({ kind: 'video' })
  await vi.waitUntil(() => tasks().every(({ completedAt }) => completedAt))
  expect(tasks().map(({ status, error }) => error ?? status)).toEqual(['completed', 'completed'])
  const capsSent = sent('submit-video').map(({ headers, json }) => [headers['x-tovan-remote-credit-cap'], json.options])
  expect(capsSent).toContainEqual(['8', expect.objectContaining({ max_credits: 8 })])
  expect(capsSent).toContainEqual(['12', expect.objectContaining({ max_credits: 12 })])
})

test('an output is shared through private storage; a style reference, or anything over plain HTTP, is not', async () => {
  const { addPicture, call, storage, run, film } = await openCloudGrant()
  const [output, style] = [await addPicture('Output'), await addPicture('Style')]
  await call('attach_world_shared_asset', { worldId: film.worldId, blobHash: style })
  expect(await run('share_remote_asset', { blobHash: style })).toContain('The desktop operation failed.')
  expect(await run('get_world', { worldId: film.worldId })).not.toContain(style)
  expect(storage.requests).toEqual([])

  expect(await run('share_remote_asset', { blobHash: output })).toContain('https://storage.test/link')
  expect(storage.requests.splice(0)).toEqual([
    '/v1/user-assets/init-upload',
    'https://storage.test/put',
    '/v1/user-assets/asset/complete-upload',
    'https://relay.test/v1/remote-mcp/commands/command/artifacts',
  ])
  storage.uploadUrl = 'http://storage.test/put'
  expect(await run('share_remote_asset', { blobHash: output })).toContain('The desktop operation failed.')
  expect(storage.requests).toEqual(['/v1/user-assets/init-upload'])
})

test("a change of the World's style keeps the references that the assistant can neither see nor send", async () => {
  const { store, addPicture, call, run, film } = await openCloudGrant()
  const { worldId } = film
  const profile = { id: 'main', name: 'Ink', stylePrompt: 'Ink wash' }
  const styleRefBlobs = [await addPicture('Style')]
  await call('update_world', { worldId, style: { profiles: [{ ...profile, styleRefBlobs }] } })
  await run('update_world', { worldId, style: { profiles: [{ ...profile, stylePrompt: 'Dry brush' }] } })
  expect(store.worlds.getWorld(worldId)!.world.style).toMatchObject({ profiles: [{ stylePrompt: 'Dry brush', styleRefBlobs }] })
})

test("a task's failure is named, without the files of this machine", async () => {
  const { store, run, film } = await openCloudGrant()
  const { id } = store.tasks.createGenerationTask('task', 'image', { projectId: film.projectId })
  store.tasks.settleGenerationTaskForExecution(id, store.tasks.getGenerationTask(id)!, {
    error: "[PROVIDER_TIMEOUT] open '/home/mei/a.png'",
  })
  const told = await run('get_generation_task', { taskId: id })
  expect(told).toContain('[PROVIDER_TIMEOUT]')
  expect(told).not.toContain('/home/mei')
})

test('nothing tells of the project that the user has open in another workspace', async () => {
  const { store, folder, run } = await openCloudGrant()
  const { id } = store.projects.createProject('Private', folder.id)
  store.settings.setActiveProjectId(id)
  expect(await run('get_active_context', {})).not.toContain(id)
})
