import { expect, test } from 'vitest'
import type { GeneratedScriptShot } from '../../production/generated-script'
import { composeVideoGenerationPromptDetailed, FINAL_VIDEO_PROMPT_SHAPE } from '../../prompts/video/video-prompt'
import { createSampleAsset } from '../../scripts/assets/sample-assets'
import { syncScriptShotAssetReferences } from '../../scripts/mentions/script-asset-mentions'
import type { WorldBundle } from '../../records/world'
import { createSampleScript, createSampleShot } from '../../scripts/sample-scripts'
import type { CanvasDocument } from '../canvas-document'
import { asNode, type VideoGenerationData } from '../node-data'
import { createSampleConnection, createSampleDocument, createSampleWindow } from '../sample-canvas'
import { settleCanvasDocument } from '../settle-canvas-document'
import { isOutdatedVideo } from '../video-order/outdated-video'
import { planVideoOrder } from '../video-order/planned-order'
import { asksForSameVideo } from '../video-order/video-order'
import { readVideoGenerationReferences } from './video-references'
import { sampleAttachment, sampleCharacter, sampleHash, sampleScene, sampleWorld } from '../world-assets/sample-world'

const THINGS = ['lamp', 'rope', 'map', 'kettle', 'flag', 'drum', 'basket']
const PEOPLE = ['Ann', 'Bea']
const NAMES = [...PEOPLE, 'quay', ...THINGS]

/** Ann speaks on the quay. The lamp is told of twice, and the basket nowhere. */
function openClip(
  data: VideoGenerationData = {},
  { description = 'A wicker basket with two handles.', repainted = '', shot: changes = {} as Partial<GeneratedScriptShot> } = {},
) {
  const hashOf = (name: string) => sampleHash(name === repainted ? 'e' : '0123456789abcdef'.charAt(NAMES.indexOf(name)))
  const asset = (kind: 'character' | 'scene' | 'prop') => (name: string) =>
    createSampleAsset({ id: name, kind, name, promotedEntityId: name, promotedWorldId: 'world' })
  const shot = createSampleShot({
    index: 1,
    requiredAssetNames: NAMES,
    dialogueOrNarration: 'Ann: "Land!"',
    speechMode: 'dialogue',
    finalPrompt: `@Ann lifts the @lamp and the lamp swings over @Bea on the @quay, beside ${THINGS.slice(1, -1)
      .map((name) => `@${name}`)
      .join(', ')}. Ann: "Land!"\nBound references: @basket.`,
    finalPromptSource: 'optimized',
    finalPromptStatus: 'ready',
    ...changes,
  })
  const script = syncScriptShotAssetReferences(
    createSampleScript([shot], {
      characters: PEOPLE.map(asset('character')),
      scenes: [asset('scene')('quay')],
      props: THINGS.map(asset('prop')),
    }),
  ).script
  const world = sampleWorld({
    characters: PEOPLE.map((name) => sampleCharacter({ id: name, name, primarySheetBlobHash: hashOf(name) })),
    scenes: [sampleScene({ id: 'quay', name: 'quay' })],
    sceneAssets: [sampleAttachment('2', { parentId: 'quay', role: null })],
    props: THINGS.map((name) => sampleScene({ id: name, name, description, metadata: {} })),
    propAssets: THINGS.map((name) => sampleAttachment('0', { id: name, parentId: name, role: null, blobHash: hashOf(name) })),
  })
  const windows = [
    createSampleWindow({ id: 'script', type: 'script', data: { script } }),
    ...NAMES.map((name) => {
      const entityType = PEOPLE.includes(name) ? 'character' : name === 'quay' ? 'scene' : 'prop'
      const data = { worldId: 'world', entityType, entityId: name, entityName: name, previewBlobHash: hashOf(name) }
      return createSampleWindow({ id: `node-${name}`, type: 'world-asset', title: name, data })
    }),
    createSampleWindow({ id: 'own', type: 'image-generation', title: 'own', data: { imageBlobHash: sampleHash('f') } }),
    createSampleWindow({
      id: 'clip',
      type: 'video-generation',
      data: {
        sourceScriptWindowId: 'script',
        sourceScriptShotId: shot.id,
        worldId: 'world',
        videoModel: 'doubao-seedance-2-0-260128',
        ...data,
      },
    }),
  ]
  const document = settleCanvasDocument(createSampleDocument(windows))
  return { document, world, clip: asNode(document.windows.at(-1), 'video-generation')! }
}

const picturesOf = (order: ReturnType<typeof planVideoOrder>) =>
  order!.references.flatMap(({ kind, name }) => (kind === 'image' ? name : []))

test('a model with room for nine pictures gets the nine that matter most, and the tenth in words', () => {
  const { clip, ...canvas } = openClip()
  const order = planVideoOrder(clip, canvas)!
  expect(new Set(picturesOf(order))).toEqual(new Set(NAMES.filter((name) => name !== 'basket')))
  expect(order.prompt).not.toContain('basket')
  expect(order.described).toBe('Without a reference, as described: basket: A wicker basket with two handles.')
  const { prompt } = composeVideoGenerationPromptDetailed({
    prompt: order.prompt,
    promptShape: FINAL_VIDEO_PROMPT_SHAPE,
    context: { unsentReferences: order.described! },
  })
  expect(prompt).toContain(order.described)
  expect(picturesOf(planVideoOrder({ ...clip, data: { ...clip.data, videoModel: 'doubao-seedance-2-5-260628' } }, canvas))).toHaveLength(10)
})

test.each([
  { told: 'A wicker basket with tw', isSame: true },
  { told: 'A green basket', isSame: false },
])('a clip of an earlier version, which was told "$told", is still the same: $isSame', ({ told, isSame }) => {
  const { clip, ...canvas } = openClip()
  const next = planVideoOrder(clip, canvas)!
  const made = { ...next, described: undefined, unsent: `Without a reference, as described: basket: ${told}.` }
  expect(asksForSameVideo(made, next)).toBe(isSame)
})

test.each<{ room: number; data?: VideoGenerationData; sent: string[] }>([
  { room: 2, sent: ['Ann', 'Bea'] },
  { room: 3, sent: ['Ann', 'Bea', 'quay'] },
  { room: 4, sent: ['Ann', 'Bea', 'quay', 'lamp'] },
  { room: 4, data: { pinnedReferenceIds: ['own', 'node-rope'] }, sent: ['own', 'rope', 'Ann', 'Bea'] },
  { room: 1, data: { pinnedReferenceIds: ['own', 'node-rope'] }, sent: ['own', 'rope'] },
])('of $room pictures, people have the first, then their place, then things, but before all what the user has added', (given) => {
  const { room, data, sent } = given
  const { clip, document, world } = openClip(data)
  const connections = data ? [...document.connections, createSampleConnection('own', 'clip')] : document.connections
  const limits = { total: null, image: room, video: null, audio: null }
  const node = { nodeId: clip.id, data: clip.data, document: { ...document, connections } }
  const { referenceMedia } = readVideoGenerationReferences(node, { world, speechEnabled: true, limits })
  expect(new Set(referenceMedia.map(({ referenceName }) => referenceName))).toEqual(new Set(sent))
})

test('who is only heard needs no picture, and nothing else is left out for it', () => {
  const speech = {
    dialogueOrNarration: 'Bea (off-screen): "Land!"',
    speechMode: 'offscreen_dialogue',
    visualDescription: 'Ann listens.',
  } as const
  const { clip, ...canvas } = openClip({}, { shot: speech })
  const order = planVideoOrder(clip, canvas)!
  expect(new Set(picturesOf(order))).toEqual(new Set(NAMES.filter((name) => name !== 'Bea')))
  expect(order.described).toBeUndefined()
  const node = { nodeId: clip.id, data: clip.data, document: canvas.document }
  const limits = { total: null, image: 9, video: null, audio: null }
  const { leftOut, unsentWindowIds } = readVideoGenerationReferences(node, { ...canvas, speechEnabled: true, limits })
  expect([leftOut, unsentWindowIds]).toEqual([[], ['node-Bea']])
})

test.each([
  { shown: 'Bea steps onto the quay.', isSent: true },
  { shown: 'Ann hears Bea’s voice.', isSent: false },
  { shown: 'Ann listens.', isSent: false, added: '\nSFX: Waves.\nBound references: @Bea. The @basket stands there.' },
  { shown: 'Ann waits.', isSent: false, added: '\nSFX: Waves.\nBound references: @Bea, @basket' },
  { shown: 'Ann nods.', isSent: false, added: '\nSFX: Waves.\n资产绑定: @basket, @Bea。' },
  { shown: 'Ann sits.', isSent: false, added: '\nHandoff: Hard cut; @Bea frame left, facing right' },
  { shown: 'Ann looks up.', isSent: true, added: '\nSFX: Waves.\nBound references: @basket, @Bea comes in' },
])('who is only heard in the storyboard is seen where the user writes so: $shown', ({ shown, isSent, added = '' }) => {
  const prompt = `Primary shot: ${shown} Around lie ${THINGS.map((name) => `@${name}`).join(', ')}.\nDialogue: Bea: "Land!"${added}`
  const speech = {
    dialogueOrNarration: 'Bea (off-screen): "Land!"',
    speechMode: 'offscreen_dialogue',
    visualDescription: 'Ann listens.',
  } as const
  const inClip = openClip({ prompt, promptSource: 'user' }, { shot: speech })
  const inStoryboard = openClip({}, { shot: { ...speech, finalPrompt: prompt, finalPromptSource: 'user' } })
  for (const { clip, ...canvas } of [inClip, inStoryboard]) {
    const order = planVideoOrder(clip, canvas)!
    expect(picturesOf(order).includes('Bea')).toBe(isSent)
    // Earlier versions sent the picture wherever there was room.
    const picture = { media: sampleHash('1'), kind: 'image', role: 'character', entityId: 'Bea', name: 'Bea' }
    const generatedOrder = { ...order, heardEntityIds: undefined, references: [...order.references, ...(isSent ? [] : [picture])] }
    const finished = { ...clip, data: { ...clip.data, status: 'complete', generatedOrder } } as const
    expect(isOutdatedVideo(finished as never, canvas)).toBe(false)
  }
})

test('who is only heard has no picture in a clip with room for it, unless there is no other', () => {
  const speech = { dialogueOrNarration: 'Bea (off-screen): "Land!"', speechMode: 'offscreen_dialogue', visualDescription: 'Fog.' } as const
  const read = (requiredAssetNames: string[]) => {
    const finalPrompt = `The fog drifts.\nBound references: ${requiredAssetNames.map((name) => `@${name}`).join(', ')}.`
    const { clip, document, world } = openClip({}, { shot: { ...speech, requiredAssetNames, finalPrompt } })
    const { referenceMedia } = readVideoGenerationReferences({ nodeId: clip.id, data: clip.data, document }, { world, speechEnabled: true })
    return referenceMedia.map(({ referenceName }) => referenceName)
  }
  expect([read(['quay', 'Bea']), read(['Bea'])]).toEqual([['quay'], ['Bea']])
})

test('words for the provider that count more images than there is room for are refused with all of them', () => {
  const count = (providerPromptOverride: string) => {
    const { clip, ...canvas } = openClip({ providerPromptOverride })
    return picturesOf(planVideoOrder(clip, canvas)).length
  }
  expect(['@Image9 swings.', '@Image10 swings.'].map(count)).toEqual([9, 10])
})

test('a finished clip goes out of date with what it was sent, be it a picture or words', () => {
  const { clip, ...canvas } = openClip()
  const finished = { ...clip, data: { ...clip.data, status: 'complete', generatedOrder: planVideoOrder(clip, canvas)! } } as const
  const isDue = ({ document, world }: { document: CanvasDocument; world: WorldBundle | null }) =>
    isOutdatedVideo(finished, { document, world })
  expect([canvas, { ...canvas, world: null }, openClip({}, { repainted: 'basket' })].map(isDue)).toEqual([false, false, false])
  expect([openClip({}, { repainted: 'lamp' }), openClip({}, { description: 'A tin bucket.' })].map(isDue)).toEqual([true, true])
})

test('a clip that was told a thing’s label in the place of a word for it is not made again for the word', () => {
  const { clip, ...canvas } = openClip(
    {},
    { shot: { finalPrompt: '@Ann shields the flame (@lamp).', requiredAssetNames: ['Ann', 'lamp'] } },
  )
  const order = planVideoOrder(clip, canvas)!
  const generatedOrder = { ...order, prompt: order.prompt.replace('the flame (@lamp)', '@lamp') }
  expect(generatedOrder.prompt).not.toBe(order.prompt)
  expect(isOutdatedVideo({ ...clip, data: { ...clip.data, status: 'complete', generatedOrder } } as never, canvas)).toBe(false)
})
