/*
 * Checks, with a fake media element and a simulated clock, that small drift is caught up by the
 * playback rate alone and never by a seek.
 */
import { expect, test, vi } from 'vitest'
import { createSampleClip } from '#schema/canvas/composition/sample-clip'
import { synchronizeLivePlayback } from './live-playback'

test.each([-0.2, 0.2])('a voice that runs %f s beside the clock comes into step without a jump', (drift) => {
  let position = 1 + drift
  const seek = vi.fn()
  const media = { paused: false, duration: 9, playbackRate: 1, pause() {}, play: async () => {} }
  Object.defineProperty(media, 'currentTime', { get: () => position, set: seek })
  const clip = createSampleClip('voice', { mediaKind: 'audio', track: 100, durationSeconds: 9, trimEnd: 9 })
  // Ninety frames are 3 s, so the clock ends at 4. A lag of 0.2 s halves in the first second at
  // rate 1.1, then shrinks more slowly until it is under 0.03.
  for (let frame = 0; frame < 90; frame += 1) {
    synchronizeLivePlayback(media as unknown as HTMLMediaElement, clip, { time: 1 + frame / 30, isPlaying: true, volumeOf: () => 1 })
    position += media.playbackRate / 30
  }
  expect([seek.mock.calls, Math.abs(position - 4) < 0.04]).toEqual([[], true])
})
