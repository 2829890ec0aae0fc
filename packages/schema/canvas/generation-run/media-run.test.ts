import { expect, test } from 'vitest'
import { createSampleDocument, createSampleWindow } from '../sample-canvas'
import { findMissingPredecessor } from './media-run'

test.each([
  { status: 'idle', names: 'Shot 1' },
  { status: 'queued', names: undefined },
  { status: 'generating', names: undefined },
  // Its successor begins, and fails with it.
  { status: 'failed', names: undefined },
  { status: 'complete', names: undefined },
])('a queued shot whose earlier one is $status waits for $names', ({ status, names }) => {
  const earlier = createSampleWindow({ id: 'first', type: 'video-generation', title: 'Shot 1', data: { status } })
  const shot = { status: 'queued', continuityPredecessorWindowId: 'first' } as const
  expect(findMissingPredecessor(shot, createSampleDocument([earlier]))?.title).toBe(names)
})
