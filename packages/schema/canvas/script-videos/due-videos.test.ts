import { expect, test } from 'vitest'
import { createSampleDocument, createSampleWindow } from '../sample-canvas'
import { findDueVideos } from './due-videos'

test('a clip that continues a new one is made again with it, but only when it was chosen', () => {
  const clips = { first: {}, second: { continuityPredecessorShotId: 'first' }, third: { continuityPredecessorShotId: 'second' } }
  const windows = Object.entries(clips).map(([id, data], at) =>
    createSampleWindow({ id, type: 'video-generation', data: { ...data, status: at === 0 ? 'idle' : 'complete' } }),
  )
  const videos = windows.map(({ id }) => ({ shot: { id }, windowId: id }))
  const findDue = (queuedShotIds?: string[]) =>
    findDueVideos(createSampleDocument(windows), videos as never, { options: { autoGenerate: true, queuedShotIds }, world: null } as never)
  expect([findDue(), findDue(['first']), findDue(['first', 'second'])]).toEqual([
    ['first', 'second', 'third'],
    ['first'],
    ['first', 'second'],
  ])
})
