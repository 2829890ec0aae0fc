// What an agent's change of a look costs in a serial, against the same change in one that is a third as long. Run with
// `npm run bench long-serial`. The agent waits for it, and so does the window.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { readString } from '#schema/record-reading'
import { createGenerationQueue, loadToolServer, type ProductionServices } from '../main/production-tools'
import { LocalStore } from '../main/store'
import { againstAim } from './figures/against-aim'

const SHOTS_PER_EPISODE = 10
const PEOPLE = ['Ann', 'Ben', 'Cleo']
const PLACES = ['Quay', 'Mill', 'Tower']
const [SHORT, LONG] = [10, 30]
const ROUNDS = 5
const MOST_TIMES_AS_LONG = 4

const { createMcpServer, connectInProcess } = await loadToolServer()
const [short, long] = [await openSerial(SHORT), await openSerial(LONG)]
const changes: Record<string, (serial: typeof short, round: number) => Promise<unknown>> = {
  "a person's look": ({ call, characterId }, round) => call('update_character', { characterId, visualDescription: `A red coat, ${round}` }),
  "a place's look": ({ call, sceneId }, round) => call('update_scene', { sceneId, visualDescription: `Wet slate, ${round}` }),
  'the style': ({ call, worldId }, round) =>
    call('update_world', { worldId, style: { profiles: [{ id: 'main', name: 'Ink', stylePrompt: `Ink wash ${round}` }] } }),
}
for (const [name, change] of Object.entries(changes)) {
  let [shorter, longer] = [0, 0]
  // What is done for the first time takes longer.
  for (let round = -1; round < ROUNDS; round++) {
    const times = [await timed(() => change(short, round)), await timed(() => change(long, round))] as const
    if (round >= 0) [shorter, longer] = [shorter + times[0], longer + times[1]]
  }
  const ratio = againstAim(longer / shorter, MOST_TIMES_AS_LONG)
  const clips = [SHORT, LONG].map((episodes) => episodes * SHOTS_PER_EPISODE)
  console.log(`Change ${name} with ${clips[1]} clips: ${(longer / ROUNDS).toFixed(0)} ms, ${ratio} times as long as with ${clips[0]}`)
}
for (const { close } of [short, long]) await close()

/** Episodes whose clips are all finished, as an agent has made them. */
async function openSerial(episodes: number) {
  const userDataFolder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
  const store = new LocalStore({ userDataFolder })
  const storeFile = (kind: 'image' | 'video', mimeType: string, content: string) =>
    store.assets.storeGeneratedMedia({ kind, mimeType, fileName: content, content: Buffer.from(content), generationSource: {} })
  const [picture, clip] = [await storeFile('image', 'image/png', 'a.png'), await storeFile('video', 'video/mp4', 'a.mp4')]
  const generateVideo = async () => ({ ...clip, durationSeconds: 5, generationSource: {} })
  const capabilityService = {
    usesCloudGeneration: () => false,
    getLocalGenerationRouting: async () => ({ image: 'kie', video: 'kie' }),
    getLocalMediaDefaults: async () => ({}),
    getLocalMediaCatalog: async () => null,
    generateVideo,
  } as never
  const generationTasks = createGenerationQueue({ localStore: store, capabilityService, renderWorker: {} as never })
  const services = { localStore: store, capabilityService, generationTasks } as unknown as ProductionServices
  const client = await connectInProcess(createMcpServer(services), 'bench')
  const call = async (name: string, args: object) => {
    const { content, isError } = await client.callTool({ name, arguments: { ...args } })
    const text = readString(content[0], 'text')!
    if (isError) throw new Error(text)
    return JSON.parse(text)
  }

  const { id: projectId } = await call('create_project', { name: 'Serial' })
  const { id: worldId } = await call('create_world', { name: 'Harbour' })
  await call('set_project_active_world', { projectId, worldId })
  const create = async (kind: 'character' | 'scene', name: string): Promise<string> => {
    const { id: entityId } = await call(`create_${kind}`, { worldId, name, visualDescription: `${name}, in grey` })
    await call(`attach_${kind}_asset`, { worldId, entityId, blobHash: picture.blobHash })
    return entityId
  }
  const [characterIds, sceneIds]: [string[], string[]] = [[], []]
  for (const name of PEOPLE) characterIds.push(await create('character', name))
  for (const name of PLACES) sceneIds.push(await create('scene', name))
  for (let episode = 1; episode <= episodes; episode++) {
    const { id: episodeId } = await call('upsert_episode', { projectId, index: episode, title: `Episode ${episode}` })
    const shots = Array.from({ length: SHOTS_PER_EPISODE }, (_, at) => ({
      ...{ index: at + 1, sceneId: sceneIds[episode % PLACES.length], durationSeconds: 5 },
      referencePolicy: { characterRefs: [{ id: characterIds[at % PEOPLE.length] }] },
      prompt: `@${PEOPLE[at % PEOPLE.length]} walks by. ${'Rain falls on the boats, and a lamp swings in the wind. '.repeat(10)}`,
    }))
    const stored: { id: string }[] = await call('replace_episode_shots', { episodeId, shots })
    await call('sync_episode_to_canvas', { projectId, episodeId })
    const { taskIds } = await call('submit_video_generation_batch', { items: stored.map(({ id: shotId }) => ({ shotId })) })
    await call('get_generation_tasks', { taskIds, waitSeconds: 50 })
  }
  const close = async () => {
    await client.close()
    store.close()
    rmSync(userDataFolder, { recursive: true })
  }
  return { call, characterId: characterIds[0], sceneId: sceneIds[0], worldId, close }
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}
