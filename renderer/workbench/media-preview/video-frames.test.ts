/*
 * Checks that turning a frame index into a time and back gives the same index, and that indexes
 * stay inside the video.
 */
import { expect, test } from 'vitest'
import { clampFrameIndex, getFrameIndexAt, getFrameSeekTime, getFrameTime, getMaxFrameIndex, withFrameCount } from './video-frames'

// Times are cut to whole microseconds, which can put a frame's start just before it. Rates like
// 23.976 don't divide evenly, so long runs show any drift.
test('every frame is found again where the player is put for it, and where a capture takes it', () => {
  for (const frameRate of [15, 23.976, 24, 30_000 / 1001, 60]) {
    const frames = { frameRate, frameCount: 5000 }
    for (let index = 0; index < 5000; index += 1) {
      // Players keep microseconds.
      for (const time of [getFrameSeekTime(index, frames), getFrameTime(index, frames)]) {
        expect(getFrameIndexAt(Math.floor(time * 1e6) / 1e6, frames)).toBe(index)
      }
    }
  }
})

test('frames end with the video, and those of a video of unknown length where the player ends', () => {
  const frames = { frameRate: 25, frameCount: 50 }
  // Second 2 is the end of the film: 2 × 25 = 50, held at 49.
  expect([clampFrameIndex(99, frames), clampFrameIndex(-1, frames), getFrameIndexAt(2, frames)]).toEqual([49, 0, 49])
  const unknown = { frameRate: 25, frameCount: null }
  expect(getFrameIndexAt(3, withFrameCount(unknown, Number.POSITIVE_INFINITY))).toBe(75)
  // 4 seconds × 25 gives 100 frames, so the last index is 99.
  expect(getMaxFrameIndex(withFrameCount(unknown, 4))).toBe(99)
})
