import { expect, test } from 'vitest'
import { createSampleConnection, createSampleDocument, createSampleWindow } from '../sample-canvas'
import type { CompositionData } from './composition-record'
import { createSampleClip } from './sample-clip'
import { syncCompositionClips } from './sync-composition-clips'

/** The first clip was taken out, and put back at the end as a copy that belongs to no node. */
const opened = openFilm()

function openFilm() {
  const videos = [1, 2].map((index) => {
    const data = { shotId: `shot-${index}`, videoBlobHash: `take-${index}`, videoResultDurationSeconds: 6, editorialDurationSeconds: 6 }
    return createSampleWindow({ id: `video-${index}`, type: 'video-generation', data })
  })
  const copy = createSampleClip('copy', { blobHash: 'take-1', trimSource: 'manual', startOffset: 6 })
  const data: CompositionData = {
    clips: [createSampleClip('other', { blobHash: 'take-2', sourceWindowId: 'video-2' }), copy],
    ...{ clipOrderMode: 'manual', excludedSourceWindowIds: ['video-1'], excludedShotIds: ['shot-1'] },
  }
  const connections = videos.map(({ id }) => createSampleConnection(id, 'film'))
  const document = createSampleDocument([createSampleWindow({ id: 'film', type: 'composition', data }), ...videos], { connections })
  const [film, ...others] = syncCompositionClips(document).windows
  const exported = { ...film!, data: { ...film!.data, resultBlobHash: 'film' } }
  return syncCompositionClips({ ...document, windows: [exported, ...others] })
}

function change(id: string, data: object): CompositionData {
  const windows = opened.windows.map((window) => (window.id === id ? { ...window, data: { ...window.data, ...data } } : window))
  return syncCompositionClips({ ...opened, windows }, opened).windows[0]!.data
}

const playedBy = ({ clips = [] }: CompositionData) => clips.map(({ sourceWindowId, blobHash }) => [sourceWindowId, blobHash])

test.each([
  { name: 'the next take of its node', id: 'video-1', data: { videoBlobHash: 'take-3' }, expected: [2, 1], take: 'take-3' },
  { name: 'the order of the shots', id: 'film', data: { clipOrderMode: 'automatic' }, expected: [1, 2], take: 'take-1' },
])('a copy in place of a clip that was taken out follows $name', ({ id, data, expected, take }) => {
  const film = change(id, data)
  expect(playedBy(film)).toEqual(expected.map((index) => [`video-${index}`, index === 1 ? take : 'take-2']))
  expect([film.excludedSourceWindowIds, film.excludedShotIds]).toEqual([[], []])
})

test('a film with such a copy keeps it, and its export, until one of them changes', () => {
  expect(opened.windows[0]!.data).toMatchObject({ resultBlobHash: 'film', excludedSourceWindowIds: ['video-1'] })
  const exported = change('film', { status: 'complete' })
  expect(exported.resultBlobHash).toBe('film')
  expect(playedBy(exported)).toEqual([
    ['video-2', 'take-2'],
    [undefined, 'take-1'],
  ])
})
