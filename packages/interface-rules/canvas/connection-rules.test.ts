import { expect, test } from 'vitest'
import type { JsonRecord } from '#schema/record-reading'
import type { CanvasConnection } from '#schema/canvas/canvas-document'
import {
  canStartManualConnection,
  getCanvasConnectionCandidateMessage,
  getConnectionMenuNodeTypes,
  isCanvasConnectionDisconnectable,
  resolveCanvasConnectionCandidate,
} from './connection-rules'
import { createSampleConnection, createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'

const document = createSampleDocument(
  [
    createSampleWindow({ id: 'text' }),
    createSampleWindow({ id: 'script', type: 'script' }),
    createSampleWindow({ id: 'image', type: 'image-generation' }),
    createSampleWindow({ id: 'video', type: 'video-generation' }),
    createSampleWindow({ id: 'other', type: 'video-generation' }),
    createSampleWindow({ id: 'cut', type: 'composition' }),
    createSampleWindow({ id: 'character', type: 'world-asset', data: { entityType: 'character' } }),
    createSampleWindow({ id: 'prop', type: 'world-asset', data: { entityType: 'prop' } }),
    createSampleWindow({ id: 'stage', type: 'director-stage' }),
    createSampleWindow({ id: 'unknown', type: 'hologram' }),
  ],
  { connections: [createSampleConnection('image', 'video'), createSampleConnection('video', 'cut')] },
)

const candidates: [from: string, to: string, verdict: string][] = [
  ['video', 'other', 'allowed'],
  ['text', 'script', 'allowed'],
  ['character', 'stage', 'allowed'],
  ['prop', 'stage', 'invalid-director-asset'],
  ['script', 'video', 'system-only'],
  ['text', 'video', 'invalid-type'],
  ['image', 'video', 'duplicate'],
  ['video', 'image', 'cycle'],
  ['cut', 'image', 'cycle'],
  ['video', 'video', 'self'],
  ['unknown', 'video', 'missing-node'],
  ['gone', 'video', 'missing-node'],
]
for (const [from, to, verdict] of candidates) {
  test(`${from} to ${to}: ${verdict}`, () => {
    const outgoing = resolveCanvasConnectionCandidate({ document, anchorWindowId: from, candidateWindowId: to, direction: 'outgoing' })
    expect(outgoing.reason ?? outgoing.status).toBe(verdict)
    expect(outgoing).toMatchObject({ fromWindowId: from, toWindowId: to })
    expect(resolveCanvasConnectionCandidate({ document, anchorWindowId: to, candidateWindowId: from, direction: 'incoming' })).toEqual(
      outgoing,
    )
  })
}

test('the user can remove what the user drew, but not what tells where a node comes from', () => {
  const cases: [name: string, removable: boolean, data: JsonRecord, connection?: Partial<CanvasConnection>, type?: string][] = [
    ['drawn by hand', true, {}],
    ['mentioned in the prompt', false, { promptMentionAutoReferenceWindowIds: [' video '] }, {}, 'image-generation'],
    ['mentioned in the prompt of a video', true, { promptMentionAutoReferenceWindowIds: ['video'] }],
    ['edited copy', false, { imageEditDerivation: { sourceWindowId: 'video' } }],
    ['frame', false, { generationSource: { sourceWindowId: 'video', source: 'canvas_video_frame' } }],
    ['another use of the source', true, { generationSource: { sourceWindowId: 'video', source: 'canvas_upload' } }],
    ['owned', false, {}, { disconnectPolicy: 'owner-action' }],
    ['released', true, { sourceScriptWindowId: 'video' }, { disconnectPolicy: 'user' }],
    ['without its target', true, { sourceScriptWindowId: 'video' }, { toWindowId: 'gone' }],
    ['made from a script', false, { sourceScriptWindowId: 'video' }],
  ]
  for (const [name, removable, data, fields, type = 'video-generation'] of cases) {
    const windows = [createSampleWindow({ id: 'video', type: 'video-generation' }), createSampleWindow({ id: 'target', type, data })]
    const connection = createSampleConnection('video', 'target', fields)
    expect(isCanvasConnectionDisconnectable(createSampleDocument(windows), connection), name).toBe(removable)
  }
})

test('the connect menu offers what can be joined to the node', () => {
  expect(getConnectionMenuNodeTypes('image-generation', 'outgoing')).toEqual(['image-generation', 'video-generation', 'script'])
  expect(getConnectionMenuNodeTypes('director-stage', 'incoming')).toEqual(['world-asset'])
  expect(getConnectionMenuNodeTypes('composition', 'outgoing')).toEqual([])
  expect(getConnectionMenuNodeTypes('hologram', 'incoming')).toEqual([])
  expect([canStartManualConnection('composition', 'outgoing'), canStartManualConnection('composition', 'incoming')]).toEqual([false, true])
})

test('says why two nodes can not be joined', () => {
  const words = (from: string, to: string) =>
    getCanvasConnectionCandidateMessage(
      resolveCanvasConnectionCandidate({ document, anchorWindowId: from, candidateWindowId: to, direction: 'outgoing' }),
      document,
      (key) => (key === 'canvas.connections.invalidTypeWithSource' ? '{source} leads nowhere' : key),
      ({ title }) => `$& ${title}`,
    )
  expect(words('video', 'other')).toBeUndefined()
  expect(words('cut', 'image')).toBe('canvas.connections.cycle')
  expect(words('text', 'video')).toBe('$& text leads nowhere')
})
