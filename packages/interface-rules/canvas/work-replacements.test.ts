import { expect, test } from 'vitest'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { hashStableValue } from '#schema/canvas/stable-hash'
import type { JsonRecord } from '#schema/record-reading'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { listWorkReplacements } from './work-replacements'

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
  expect(replacement).toMatchObject({ id: 'kept', windowId: 'node' })
  expect(replacement?.before.windows[0]?.data).toEqual(mine)
})

test('a storyboard that was damaged since an agent changed it keeps no canvas from opening', () => {
  const agentWork = { signature: 'known', replaced: { id: 'kept', data: { script: script('Mine') } } }
  const data = { script: { ...script('Theirs'), shots: [null] }, agentWork }
  expect(listWorkReplacements(createSampleDocument([createSampleWindow({ id: 'node', type: 'script', data })]))).toEqual([])
})
