import { onTestFinished } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { readString } from '#schema/record-reading'
import { openTestCapabilities, type TestOptions as CapabilityOptions } from '../capabilities/test-capabilities'
import { createMediaTools } from '../media'
import { makeMedia } from '../media/test-media'
import { openTestGuide } from '../production-guide/test-guide'
import type { LocalStore } from '../store'
import { addTestBlob, openTestStore } from '../store/test-store'
import { connectInProcess, createMcpServer } from './create-mcp-server'
import { createGenerationQueue } from './generation/interrupted-runs'
import type { ProductionServices } from './production-services'

interface TestOptions extends Partial<Pick<ProductionServices, 'renderWorker' | 'network'>>, Pick<CapabilityOptions, 'cloud' | 'routing'> {
  store?: LocalStore
  concurrency?: number
}

const NO_RENDER_WORKER = { runDesktopRenderJob: () => Promise.reject(new Error('No render worker in this test.')) }

const NO_NETWORK = { fetch: () => Promise.reject(new Error('No network in this test.')), resolveProxy: async () => 'PROXY web:1' }

/** The real queue, store and capability service. `calls` are the requests that reached a provider; the test answers them. */
export function openTestServices({
  store = openTestStore(),
  concurrency,
  renderWorker = NO_RENDER_WORKER,
  network = NO_NETWORK,
  ...workers
}: TestOptions = {}) {
  const { service: capabilityService, calls, ask } = openTestCapabilities({ store, routing: { image: 'kie', video: 'kie' }, ...workers })
  const services: ProductionServices = {
    localStore: store,
    capabilityService,
    generationTasks: createGenerationQueue({ localStore: store, capabilityService, renderWorker }, concurrency),
    media: createMediaTools(store),
    renderWorker,
    network,
    productionGuide: openTestGuide(),
  }
  return { store, services, calls, ask }
}

export async function openTestTools(options?: TestOptions) {
  const { store, services, calls, ask } = openTestServices(options)
  const client = await connectInProcess(createMcpServer(services), 'test')
  onTestFinished(() => client.close())

  /** Answers the tool's parsed result, and fails with its error. */
  async function call(name: string, args: object = {}): Promise<ReturnType<typeof JSON.parse>> {
    const { content, isError } = await client.callTool({ name, arguments: { ...args } })
    const text = readString(content[0], 'text')!
    if (isError) throw new Error(text)
    return JSON.parse(text)
  }

  /** A project whose World has a style, a character with a picture and a scene, with an episode of two shots. */
  async function createFilm(name = 'Dawn', hasPicture = true) {
    const { id: projectId } = await call('create_project', { name })
    const { id: worldId } = await call('create_world', {
      name,
      style: { profiles: [{ id: 'main', name: 'Ink', stylePrompt: 'Ink wash' }] },
    })
    await call('set_project_active_world', { projectId, worldId })
    const ann = await call('create_character', {
      worldId,
      name: 'Ann',
      gender: 'female',
      description: 'The keeper',
      visualDescription: 'A grey braid',
    })
    // Nobody speaks without one.
    if (hasPicture) await call('attach_character_asset', { worldId, entityId: ann.id, blobHash: addTestBlob(store, 'Ann') })
    const room = await call('create_scene', { worldId, name: 'Lamp room', description: 'Glass and brass' })
    const { id: episodeId } = await call('upsert_episode', { projectId, title: 'One' })
    const shot = { sceneId: room.id, durationSeconds: 5, referencePolicy: { characterRefs: [{ id: ann.id }] } }
    const shots = await call('replace_episode_shots', {
      episodeId,
      shots: [
        { ...shot, index: 1, prompt: '@Ann climbs the stairs' },
        { ...shot, index: 2, prompt: '@Ann lights the lamp', dialogue: 'Ann: At last.' },
      ],
    })
    const shotIds: [string, string] = shots.map(({ id }: { id: string }) => id)
    const canvas = () => store.canvas.getCanvasDocument(projectId) as CanvasDocument
    const node = (windowId: string) => canvas().windows.find(({ id }) => id === windowId)!
    return { projectId, worldId, episodeId, shotIds, characterId: ann.id, sceneId: room.id, canvas, node }
  }

  /** What a provider's adapter answers, for a real clip of that colour. */
  async function storeClip(colour: string, seconds = 1, size = '160x90') {
    const file = makeMedia('clip.mp4', '-f', 'lavfi', '-i', `color=${colour}:s=${size}:d=${seconds}:r=12`, '-pix_fmt', 'yuv420p')
    return { ...(await store.assets.importAssetFile(file)), provider: 'kie', model: 'model', prompt: 'prompt', generationSource: {} }
  }

  return { store, services, calls, ask, client, call, createFilm, storeClip }
}
