import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocketServer } from 'ws'
import { MemoryKeychain, SecureFile, SecureStrings } from '../platform/secure-strings'
import { openTestServices } from '../production-tools/test-tools'
import { openTestStore } from '../store/test-store'
import { RemoteAssistantClient } from './remote-assistant-client'

/** A client that is bound to a loopback relay, for Mei's personal workspace and two generations. */
async function openRemote() {
  const { store, services, calls } = openTestServices({ store: openTestStore({ userId: 'mei' }) })
  const workspaceId = store.creationWorkspace().id
  const posts: { path: string; body: string }[] = []
  const refusals = new Map<string, number>()
  const server = createServer((request, response) => {
    void json(request).then((body) => {
      const path = request.url!.replace('/v1/remote-mcp/', '')
      posts.push({ path, body: JSON.stringify(body) })
      const websocket_url = `ws://${request.headers.host}/v1/remote-mcp/connect`
      const credential = {
        device: { id: 'device', expires_at: '2999-01-01' },
        device_token: 'device-token',
        websocket_url,
        mcp_url: 'https://relay.test',
      }
      response.writeHead(refusals.get(path) ?? 200).end(JSON.stringify(credential))
    })
  })
  const sockets = new WebSocketServer({ server })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const credential = {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    token: 'user-token',
    source: 'account_session' as const,
  }
  const session = { user: { id: 'mei' } as { id: string } | undefined, tell: () => {} }
  const stateFile = new SecureFile(join(store.userDataFolder, 'remote-assistant.enc'), new SecureStrings(new MemoryKeychain()))
  async function start() {
    const account = {
      getState: () => ({ status: session.user ? 'authenticated' : 'anonymous', user: session.user }),
      getCredential: () => credential,
      requestCloudApi: async () => ({}),
      subscribe: (listener: (state: never) => void) => ((session.tell = listener as () => void), () => {}),
    }
    const client = new RemoteAssistantClient({
      appName: 'Studio',
      isCloudConfigured: () => true,
      stateFile,
      account,
      services,
      network: { fetch },
    })
    onTestFinished(() => client.stop())
    await client.start()
    return client
  }
  onTestFinished(() => void server.close())
  const client = await start()
  await client.enable({ workspaceId, generationMode: 'local_byok', maxGenerationSubmissions: 2, shareOutputs: false })
  await expect.poll(() => client.overview().status).toBe('online')

  function push(id: string, tool_name: string, args: object, changes = {}) {
    const scopes = ['tovan.read', 'tovan.write', 'tovan.generate', 'tovan.spend']
    const grant = { device_id: 'device', workspace_id: workspaceId, generation_mode: 'local_byok', agent_session_id: 'agent', scopes }
    const command = { ...grant, id, tool_name, arguments: args, request_digest: 'a'.repeat(64), deadline: '2999-01-01', ...changes }
    for (const socket of sockets.clients) socket.send(JSON.stringify({ type: 'command', command }))
  }
  const answerTo = (id: string) => posts.find(({ path }) => path === `commands/${id}/result` || path === `commands/${id}/reject`)?.body
  async function run(...command: Parameters<typeof push>): Promise<string> {
    push(...command)
    await expect.poll(() => answerTo(command[0])).toBeDefined()
    return answerTo(command[0])!
  }
  return { store, calls, client, posts, refusals, session, stateFile, workspaceId, start, push, run, answerTo }
}

test('a command runs once, within the allowance, and takes no local path along', async () => {
  const { store, calls, posts, push, run } = await openRemote()
  const { id: projectId } = store.projects.createProject('Dawn')
  const image = { projectId, prompt: 'A lamp' }
  expect(await run('misspelled', 'submit_image_generation', { ...image, size: '4K' })).toContain('Unknown field: size')
  await run('one', 'submit_image_generation', image)
  push('one', 'submit_image_generation', image)
  expect(await run('two', 'submit_image_generation_batch', { items: [image, image] })).toContain('uncertain')
  expect(calls).toHaveLength(1)
  calls[0]!.succeed()
  await expect.poll(() => JSON.stringify(store.canvas.getCanvasDocument(projectId))).toContain('imageAssetFilePath')
  expect(await run('three', 'get_canvas_document', { projectId, view: 'full' })).toContain('imageBlobHash')
  expect(JSON.stringify(posts)).not.toContain(store.userDataFolder)
})

test("the account's other workspaces, this machine's files and the other route are out of reach", async () => {
  const { store, run } = await openRemote()
  const shared = store.listWorkspaces().find(({ kind }) => kind !== 'personal') ?? store.repositories.workspaces.ensureLocal('elsewhere')
  store.activateLocalWorkspace(shared.id)
  const { id: projectId } = store.projects.createProject('Private', shared.id)
  expect(await run('list', 'list_projects', {})).not.toContain('Private')
  expect(await run('read', 'get_canvas_document', { projectId })).toContain('The desktop operation failed.')
  expect(await run('file', 'import_local_asset', { filePath: '/a.png' })).toContain('cannot execute the requested tool')
  expect(await run('scope', 'create_project', { name: 'A' }, { scopes: ['tovan.read'] })).toContain('cannot execute the requested tool')
  expect(await run('out', 'compose_video', { destinationPath: '/a.mp4' })).toContain('failed before execution')
  expect(await run('route', 'submit_image_generation', { prompt: 'A', generationMode: 'cloud' })).toContain('failed before execution')
})

test('an interrupted command is reported and not run again, also behind a result that the cloud refuses', async () => {
  const { store, client, refusals, workspaceId, start, answerTo } = await openRemote()
  await client.stop()
  const claim = {
    deviceId: 'device',
    workspaceId,
    requestDigest: 'a',
    agentSessionId: 'agent',
    maxGenerationSubmissions: 2,
    generationSubmissions: 1,
  }
  for (const id of ['gone', 'cut']) store.remoteCommands.claimRemoteCommand({ ...claim, id })
  store.tasks.createGenerationTask('task-of-cut', 'video', { remoteCommandId: 'cut' })
  refusals.set('commands/gone/result', 410)
  await start()
  await expect.poll(() => answerTo('cut')).toMatch(/task-of-cut.*"outcome":"uncertain"/)
})

test('a command for another workspace ends the line, and signing out ends the binding', async () => {
  const { client, posts, session, stateFile, push } = await openRemote()
  push('foreign', 'list_projects', {}, { workspace_id: 'other' })
  await expect.poll(() => client.overview()).toMatchObject({ status: 'expired', error: 'authorization' })
  session.user = undefined
  session.tell()
  await expect.poll(() => posts.at(-1)?.path).toBe('disconnect')
  await expect.poll(() => existsSync(stateFile.path)).toBe(false)
})
