/*
 * Checks how seconds are written and what a key makes of a given position, duration and volume,
 * including values that are not finite.
 */
import { expect, test } from 'vitest'
import { formatMediaTime } from '#schema/format-media-time'
import { clampMediaVolume, type MediaPlayerKeyboardAction, resolveMediaPlayerKeyboardAction } from './media-rules'

// Fractions are cut off, not rounded: 59.99 is still 0:59, so the clock never runs ahead.
test.for([
  [0, '0:00'],
  [59.99, '0:59'],
  [65.9, '1:05'],
  [3599, '59:59'],
  [3600, '1:00:00'],
  [3725, '1:02:05'],
  [86_399, '23:59:59'],
  [-3, '0:00'],
  [Number.NaN, '0:00'],
  [Number.POSITIVE_INFINITY, '0:00'],
] as const)('%f s is written %s', ([seconds, text]) => expect(formatMediaTime(seconds)).toBe(text))

/**
 * Each case overrides what it needs. At 8 of 10 seconds a step of 5 would reach 13, which tests
 * the upper limit.
 */
const clip = { currentTime: 8, duration: 10, volume: 0.5 }

test.for<[string, Partial<typeof clip>, MediaPlayerKeyboardAction | undefined]>([
  [' ', {}, { type: 'toggle-playback' }],
  ['ArrowRight', {}, { type: 'seek', value: 10 }],
  ['ArrowLeft', { currentTime: 3 }, { type: 'seek', value: 0 }],
  ['ArrowLeft', { duration: Number.NaN }, { type: 'seek', value: 0 }],
  ['ArrowUp', { volume: 0.98 }, { type: 'volume', value: 1 }],
  ['ArrowUp', { volume: 0.57 }, { type: 'volume', value: 0.62 }],
  ['ArrowDown', { volume: 0.03 }, { type: 'volume', value: 0 }],
  ['Delete', {}, undefined],
])('"%s" at %o', ([key, state, action]) => expect(resolveMediaPlayerKeyboardAction(key, { ...clip, ...state })).toEqual(action))

test('a volume has hundredths', () => expect(clampMediaVolume(0.333)).toBe(0.33))
