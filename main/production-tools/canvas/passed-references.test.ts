import { expect, test } from 'vitest'
import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import { addTestBlob } from '../../store/test-store'
import { openTestTools } from '../test-tools'

/** Ann and Ben in the lamp room, who all have pictures. `draw` makes a further one, `order` tells which pictures a clip is ordered with. */
async function openWorld() {
  const tools = await openTestTools()
  const { store, call, calls } = tools
  const { projectId, worldId, sceneId, characterId, shotIds } = await tools.createFilm()
  await call('attach_scene_asset', { worldId, entityId: sceneId, blobHash: addTestBlob(store, 'Lamp room') })
  const ben = await call('create_character', { worldId, name: 'Ben', gender: 'male', visualDescription: 'A beard' })
  await call('attach_character_asset', { worldId, entityId: ben.id, blobHash: addTestBlob(store, 'Ben') })
  const hashes = new Map(['Ann', 'Ben', 'Lamp room', 'upload'].map((name) => [addTestBlob(store, name), name]))

  const sent = async (tool: string, request: object) => {
    const known = calls.length
    const ordered = await call(tool, { projectId, ...request })
    await expect.poll(() => calls.length).toBe(known + 1)
    return { ordered, made: calls[known]! }
  }
  async function draw(name: string, request: object) {
    const { ordered, made } = await sent('submit_image_generation', request)
    const blobHash = addTestBlob(store, name)
    hashes.set(blobHash, name)
    const { generationSource } = made.request as ImageGenerationRequest
    made.succeed({ blobHash, mimeType: 'image/png', sizeBytes: 4, filePath: '', provider: 'kie', generationSource } as never)
    await call('get_generation_tasks', { taskIds: [ordered.id], waitSeconds: 10 })
    return blobHash
  }
  async function order(prompt: string, reference?: object, given: object = {}) {
    const { made } = await sent('submit_video_generation', { prompt, referenceMedia: reference && [reference], ...given })
    return made.request
      .referenceMedia!.map(({ blobHash = '', referenceRole, mentionText }) => `${hashes.get(blobHash)}: ${referenceRole} ${mentionText}`)
      .sort()
  }
  return { ...tools, projectId, characterId, shotIds, draw, order, upload: addTestBlob(store, 'upload') }
}

const COAT = { prompt: '@Ann in a red coat' }

test.each([
  { name: 'without a name', reference: {} },
  { name: 'under any name', reference: { referenceName: 'red coat', mediaKind: 'image' } },
  { name: 'that tells the look of a person', reference: { label: "Ann's red coat", referenceRole: 'character' } },
])("a picture drawn from a person and passed $name takes the place of that person's own", async ({ reference }) => {
  const { draw, order } = await openWorld()
  const blobHash = await draw('coat', COAT)
  const sent = await order('@Ann waits in the @Lamp room', { blobHash, ...reference })
  expect(sent).toEqual(['Lamp room: scene @Lamp room', 'coat: character @Ann'])
})

test('a picture that was made by way of another one, and from several assets, is of the one who is in the clip', async () => {
  const { store, draw, order } = await openWorld()
  const first = await draw('coat', COAT)
  const blobHash = await draw('torn coat', {
    prompt: 'The same, torn',
    referenceImages: [{ blobHash: first }, { blobHash: addTestBlob(store, 'Ben') }],
  })
  expect(await order('@Ann waits', { blobHash })).toEqual(['torn coat: character @Ann'])
  await expect(order('@Ann meets @Ben', { blobHash })).rejects.toThrow(/REFERENCE_UNCLEAR.*another look of Ann, Ben/)
  const night = await draw('night', { prompt: 'The @Lamp room at night' })
  expect(await order('@Ann in the @Lamp room', { blobHash: night })).toEqual(['Ann: character @Ann', 'night: scene @Lamp room'])
})

test.each([
  {},
  { referenceName: 'Lamp room at night' },
  { referenceName: 'the ruined Lamp room' },
  { referenceName: 'Lamp room·burnt down' },
])('a place from outside that is passed with %o takes the place of that in which the clip plays', async (reference) => {
  const { order, upload } = await openWorld()
  const passed = { blobHash: upload, referenceRole: 'scene', ...reference }
  expect(await order('@Ann in the @Lamp room', passed)).toEqual(['Ann: character @Ann', 'upload: scene @Lamp room'])
  const street = { ...passed, referenceName: 'street' }
  expect(await order('@Ann in the @Lamp room above the street', street)).toContain('Lamp room: scene @Lamp room')
})

test('a person who is called otherwise keeps the look that was passed', async () => {
  const { call, characterId, shotIds, order, upload } = await openWorld()
  const [shotId] = shotIds
  const before = await order('@Ann climbs the stairs', { blobHash: upload, referenceName: 'Ann·red coat' }, { shotId })
  const [{ id }] = await call('list_generation_tasks', { status: 'running' })
  await call('cancel_generation_task', { taskId: id })
  await call('update_character', { characterId, name: 'Nora' })
  await call('update_shot', { shotId, prompt: '@Nora climbs the stairs' })
  const after = await order('@Nora climbs the stairs', undefined, { shotId })
  expect(after).toEqual(before.map((picture) => picture.replace('@Ann', '@Nora')))
})

test.each<{ name: string; prompt?: string; reference: object; sends?: string }>([
  { name: 'says nothing', reference: {} },
  {
    name: 'may be called after the place or a thing there',
    prompt: 'Fog in the @Lamp room',
    reference: { referenceName: 'Lamp room key' },
  },
  { name: 'is called a character', reference: { referenceRole: 'character' } },
  { name: 'may be called after a person or a thing of theirs', reference: { referenceName: 'Ann in red' } },
  { name: 'tells a look', reference: { referenceName: 'Ann in red', referenceRole: 'character' }, sends: 'upload: character @Ann' },
  { name: 'is of a place', reference: { referenceRole: 'scene' }, sends: 'upload: scene undefined' },
  { name: 'has another name', reference: { referenceName: 'fog' }, sends: 'upload: reference @fog' },
  { name: 'guides the composition', reference: { referenceRole: 'spatial_guide' }, sends: 'upload: spatial_guide undefined' },
  { name: 'is for a clip without people', prompt: 'Fog in the @Lamp room', reference: {}, sends: 'upload: reference undefined' },
])(
  'a picture from outside that $name is ordered only where it is clear what it shows',
  async ({ prompt = '@Ann waits', reference, sends }) => {
    const { call, calls, projectId, order, upload } = await openWorld()
    const passed = { blobHash: upload, ...reference }
    if (sends) return expect(await order(prompt, passed)).toContain(sends)
    await expect(order(prompt, passed)).rejects.toThrow(/REFERENCE_UNCLEAR.*another look of (?:Ann|Lamp room)/)
    expect(calls).toEqual([])
    expect(await call('preview_video_generation_batch', { items: [{ projectId, prompt, referenceMedia: [passed] }] })).toMatchObject({
      valid: false,
    })
  },
)
