import { expect, test } from 'vitest'
import { toClosestVideoAspectRatioId } from './media-aspect-ratios'
import { normalizeVideoDurationSecondsForModel } from './video-models'

test.each<[unknown, string | undefined, number]>([
  [' ', undefined, 5],
  ['7', undefined, 7],
  [4.5, undefined, 5],
  [45, 'bytedance/seedance-2', 15],
  [45, 'doubao-seedance-2-5-260628', 30],
  [45, 'seedance2_fast', 15],
  [45, 'other/model', 45],
  [0.6, 'other/model', 1],
])('%j seconds for %s are %i', (value, model, seconds) => {
  expect(normalizeVideoDurationSecondsForModel(value, model)).toBe(seconds)
})

test.each([
  ['1920:1080', '16:9'],
  ['2.35 : 1', '21:9'],
  ['0:1', '3:4'],
  ['16/9', '3:4'],
])('the video nearest to %s is %s', (text, id) => {
  expect(toClosestVideoAspectRatioId(text, '3:4')).toBe(id)
})
