import { expect, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { followStoryboardEdits } from '#schema/canvas/removed-shots'
import { NO_REPLACED_WORK, recordReplacedWork, replaceCanvasWork } from '#schema/canvas/replaced-work/index'
import { createSampleConnection, createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { hashStableValue } from '#schema/canvas/stable-hash'
import { setFields } from '#schema/production/set-fields'
import type { JsonRecord } from '#schema/record-reading'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { listWorkReplacements, returnReplacedWork } from './work-replacements'

const script = (finalPrompt: string) => createSampleScript([createSampleShot({ index: 1, finalPrompt })])

test.each<[type: string, mine: JsonRecord, theirs: JsonRecord]>([
  [
    'composition',
    { clips: [{ id: 'mine' }], clipOrderMode: 'manual' },
    {
      clips: [{ id: 'theirs' }],
      exportPresetId: 'hd',
      replacedFilm: { id: 'kept', cut: { clips: [{ id: 'mine' }], clipOrderMode: 'manual' } },
    },
  ],
  [
    'director-stage',
    { objects: [{ id: 'mine' }], cameras: [] },
    { objects: [], cameras: [], replacedStage: { id: 'kept', data: { objects: [{ id: 'mine' }], cameras: [] } } },
  ],
  [
    'text-editor',
    { text: 'Mine' },
    { text: 'Theirs', agentStorySignature: hashStableValue('Theirs'), replacedStory: { id: 'kept', text: 'Mine' } },
  ],
  ['image-generation', { prompt: 'Mine' }, { prompt: 'Theirs', agentPrompt: 'Theirs', replacedPrompt: { id: 'kept', prompt: 'Mine' } }],
  [
    'script',
    { script: script('Mine') },
    { script: script('Theirs'), agentTextsSignature: 'd008e32f290fa17e', replacedStoryboard: { id: 'kept', script: script('Mine') } },
  ],
])('what an earlier version of the program kept of a %s comes back', (type, mine, theirs) => {
  const [replacement] = listWorkReplacements(createSampleDocument([createSampleWindow({ id: 'node', type, data: theirs })]))
  expect(replacement).toMatchObject({ commit: { transactionId: 'kept', screen: 'node' } })
  expect(replacement?.before.windows[0]?.data).toEqual(mine)
})

const [mine, coat, hat] = ['mine', 'coat', 'hat'].map((id) => ({ id, blobHash: id }))
const small = { cloudResolution: '480p' }
const large = { cloudResolution: '1080p' }

test.each<{ name: string; own: JsonRecord; steps: [by: 'agent' | 'user', patch: JsonRecord][]; back: JsonRecord }>([
  {
    name: 'a size and an upload',
    own: { manualReferenceImages: [mine], cloudResolution: '720p' },
    steps: [
      ['agent', {}],
      ['user', { ...large, manualReferenceImages: undefined, manualReferenceMedia: [mine, hat] }],
    ],
    back: { ...large, manualReferenceMedia: [mine, hat] },
  },
  {
    name: 'an upload beside the pictures of an agent',
    own: { ...large, manualReferenceMedia: [mine], pinnedReferenceIds: ['mine'] },
    steps: [
      ['agent', { ...small, manualReferenceMedia: [coat], pinnedReferenceIds: ['coat'] }],
      ['user', { manualReferenceMedia: [coat, hat], pinnedReferenceIds: ['coat', 'hat'] }],
    ],
    back: { ...large, manualReferenceMedia: [mine, hat], pinnedReferenceIds: ['mine', 'hat'] },
  },
  {
    name: 'a model in the place of the one that an agent has chosen',
    own: { cloudModelId: 'first', autoModel: true, aspectRatioId: '9:16' },
    steps: [
      ['agent', { cloudModelId: 'second', autoModel: false, cloudModelSelectionSource: 'manual', aspectRatioId: '16:9' }],
      ['user', { cloudModelId: 'third' }],
    ],
    back: { cloudModelId: 'third', autoModel: false, cloudModelSelectionSource: 'manual', aspectRatioId: '9:16' },
  },
  {
    name: 'a size between two changes of agents',
    own: { cloudResolution: '720p', videoDurationSeconds: 5 },
    steps: [
      ['agent', { ...small, videoDurationSeconds: 8 }],
      ['user', large],
      ['agent', { ...small, videoDurationSeconds: 10 }],
    ],
    back: { ...large, videoDurationSeconds: 5 },
  },
])('a prompt that comes back leaves what the user has chosen since an agent replaced it: $name', ({ own, steps, back }) => {
  const type = 'video-generation'
  const whole = { prompt: 'Mine', promptSource: 'user', promptMentionReferences: [{ id: 'ann' }] }
  const replace = (data: JsonRecord, patch: JsonRecord, at: number) => {
    const after = { ...data, ...patch, prompt: `Theirs ${at}`, promptSource: 'script', promptMentionReferences: [] }
    return { ...after, ...recordReplacedWork(type, data, after) }
  }
  const data = steps.reduce<JsonRecord>(
    (before, [by, patch], at) => setFields(by === 'agent' ? replace(before, patch, at) : { ...before, ...patch }),
    { ...whole, ...own },
  )
  const document = createSampleDocument([createSampleWindow({ id: 'clip', type, data })])
  expect(returnReplacedWork(document, 'clip')?.windows[0]?.data).toEqual({ ...whole, ...back })
})

test('a storyboard that comes back has the lengths that its shots have been given since an agent changed it', () => {
  const write = (finalPrompt: string, ...seconds: number[]) => ({
    script: createSampleScript(
      seconds.map((durationSeconds, at) => createSampleShot({ id: `${at}`, index: at + 1, finalPrompt, durationSeconds })),
    ),
  })
  const change = (before: JsonRecord, after: JsonRecord) => ({ ...after, ...recordReplacedWork('script', before, after) })
  const first = change(write('Mine', 5, 5), write('Theirs', 8, 5))
  const longer = change({ ...first, ...write('Theirs', 8, 10) }, write('Theirs', 12, 10))
  const data = { ...longer, ...write('Theirs', 12, 10) }
  const document = createSampleDocument([createSampleWindow({ id: 'script', type: 'script', data })])
  expect(returnReplacedWork(document, 'script')?.windows[0]?.data).toEqual(write('Mine', 5, 10))
})

/** One undo after each kind of change, before the user's eyes, with edits of their own before and after. */
test.each<[type: string, own: JsonRecord, theirs: JsonRecord]>([
  ['text-editor', { text: 'Mine' }, { text: 'Theirs' }],
  ['image-generation', { prompt: 'Mine', imageResolution: '2K' }, { prompt: 'Theirs', imageResolution: '4K' }],
  ['image-generation', { prompt: 'Mine', imageResolution: '2K' }, { imageResolution: '4K' }],
  ['video-generation', { prompt: 'Mine', manualReferenceMedia: [mine] }, { manualReferenceMedia: [coat] }],
  ['script', { script: script('Mine') }, { script: script('Theirs') }],
  ['director-stage', { objects: [{ id: 'mine' }], cameras: [] }, { objects: [] }],
  ['composition', { clips: [{ id: 'clip', trimEnd: 1 }] }, { clips: [{ id: 'clip', trimEnd: 2 }] }],
])('one undo takes back what an agent has changed in a %s, as often as it does so: %j', (type, own, theirs) => {
  const documentOf = (data: JsonRecord) => createSampleDocument([createSampleWindow({ id: 'node', type, data })])
  const change = (before: JsonRecord) => {
    const after = { ...before, ...theirs }
    return { ...after, ...recordReplacedWork(type, before, after) }
  }
  const first = change(own)
  // An edit in the cutting room makes the film its user's own again.
  const redone = { ...first, ...own, ...(type === 'composition' && NO_REPLACED_WORK) }
  for (const [seen, now] of [
    [own, first],
    [redone, change(redone)],
  ] as const) {
    const [step] = listWorkReplacements(documentOf(now), documentOf(seen))
    expect(step?.before.windows[0]?.data).toMatchObject(own)
  }
})

test.each([
  ['of an earlier version leaves', {}, ['Ann']],
  ['replaces', { extractedAssets: ['Ben'] }, ['Ben']],
])('a text that comes back with a record %s what was read from it', (_record, known, extractedAssets) => {
  const [signature, data] = [hashStableValue('Theirs'), { text: 'Mine', ...known }]
  const story = { text: 'Theirs', extractedAssets: ['Ann'], agentWork: { signature, replaced: { id: 'kept', data } } }
  const document = createSampleDocument([createSampleWindow({ id: 'story', type: 'text-editor', data: story })])
  expect(returnReplacedWork(document, 'story')?.windows[0]?.data).toEqual({ text: 'Mine', extractedAssets })
})

test('a storyboard that was damaged since an agent changed it keeps no canvas from opening', () => {
  const agentWork = { signature: 'known', replaced: { id: 'kept', data: { script: script('Mine') } } }
  const data = { script: { ...script('Theirs'), shots: [null] }, agentWork }
  expect(listWorkReplacements(createSampleDocument([createSampleWindow({ id: 'node', type: 'script', data })]))).toEqual([])
})

test('the empty clips of a storyboard that an agent replaces before the user’s eyes change places with it', () => {
  const layOut = (shotId: string) => {
    const script = createSampleScript([createSampleShot({ id: shotId, index: 1, visualDescription: shotId })])
    const data = { sourceScriptWindowId: 'script', sourceScriptShotId: shotId, sourceScriptShotIndex: 1 }
    return createSampleDocument(
      [
        createSampleWindow({ id: 'script', type: 'script', data: { script } }),
        createSampleWindow({ id: `clip-${shotId}`, type: 'video-generation', data }),
      ],
      { connections: [createSampleConnection('script', `clip-${shotId}`)] },
    )
  }
  const known = layOut('a')
  const arriving = layOut('b')
  const script = arriving.windows[0]!
  const replaced = recordReplacedWork('script', known.windows[0]!.data, script.data)
  const shown = { ...arriving, windows: [{ ...script, data: { ...script.data, ...replaced } }, arriving.windows[1]!] }
  const [{ before } = { before: shown }] = listWorkReplacements(shown, known)
  expect(before).toMatchObject({ windows: known.windows, connections: known.connections })
})

test('a row that was deleted in the folder comes back in one step with its clip, which is in the film again', () => {
  const shots = ['a', 'b'].map((id, at) => createSampleShot({ id, index: at + 1, visualDescription: id }))
  const clips = shots.map(({ id, index }) =>
    createSampleWindow({
      id: `clip-${id}`,
      type: 'video-generation',
      data: { sourceScriptWindowId: 'script', sourceScriptShotId: id, sourceScriptShotIndex: index, videoBlobHash: id },
    }),
  )
  const write = (count: number) =>
    createSampleWindow({ id: 'script', type: 'script', data: { script: createSampleScript(shots.slice(0, count)) } })
  const film = createSampleWindow({ id: 'film', type: 'composition', data: { clips: [] } })
  const connections = clips.map(({ id }) => createSampleConnection(id, 'film'))
  const known = createSampleDocument([write(2), ...clips, film], { connections })
  const edited = followStoryboardEdits(known.windows, { ...known, windows: [write(1), ...clips, film] })
  expect(edited.windows[2]?.data).toHaveProperty('sourceScriptShotMissing', true)

  const replacements = listWorkReplacements(replaceCanvasWork({ ...known }, { ...edited }, 'folder') as CanvasDocument, known)
  expect(replacements).toHaveLength(1)
  const [script, , clip, composition] = replacements[0]!.before.windows
  expect([script?.data, setFields(clip!.data)]).toEqual([known.windows[0]!.data, clips[1]!.data])
  expect(composition?.data.excludedSourceWindowIds).toEqual([])
})
