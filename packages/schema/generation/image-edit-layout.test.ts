import { expect, test } from 'vitest'
import { getDefaultOutpaintRatio, getEnlargingResolutions, getImageOutpaintLayout, getUpscaleOutputSize } from './image-edit-layout'

test.each([
  [1000, 1000, '16:9', 'center', [1778, 1000, 389, 0]],
  [1600, 900, '16:9', 'center', [2000, 1125, 200, 113]],
  [1600, 900, '9:16', 'center', [1600, 2844, 0, 972]],
  [900, 1600, '16:9', 'start', [2844, 1600, 1944, 0]],
  [1024, 1024, '1:1', 'end', [1280, 1280, 0, 0]],
] as const)('extends %i × %i to %s with the new area at the %s', (width, height, ratio, alignment, expected) => {
  const { outputSize, sourceOffset } = getImageOutpaintLayout({ width, height }, ratio, alignment)
  expect([outputSize.width, outputSize.height, sourceOffset.x, sourceOffset.y]).toEqual(expected)
})

test.each([
  [1000, 1000, '16:9'],
  [1920, 1080, '21:9'],
  [3000, 1000, '16:9'],
  [1080, 1920, '9:21'],
  [500, 1100, '9:16'],
])('suggests extending %i × %i to %s', (width, height, ratio) => expect(getDefaultOutpaintRatio({ width, height })).toBe(ratio))

test('an upscale has the long edge of its resolution, and never loses the short one', () => {
  expect(getUpscaleOutputSize({ width: 5000, height: 3000 }, '2K')).toEqual({ width: 2048, height: 1229 })
  expect(getUpscaleOutputSize({ width: 1, height: 10_000 }, '4K')).toEqual({ width: 1, height: 4096 })
})

test.each([
  [1024, 2047, ['2K', '4K']],
  [2048, 1365, ['4K']],
  [4096, 4096, []],
])('a picture of %i × %i can be enlarged to %j', (width, height, resolutions) =>
  expect(getEnlargingResolutions({ width, height })).toEqual(resolutions),
)
