/*
 * Checks which moment of a video is chosen for its picture, and then takes a picture of a real
 * recording in the browser.
 */
import { expect, test } from 'vitest'
import harbour from '../../control-gallery/harbour.webm'
import { capturePoster, type PosterFrame, posterTime } from './capture-poster'
import { newSource, serveMedia } from './test-media'

// 8 % of 5 s is 0.4. For 30 s it would be 2.4, which is cut to 1.
test.for<[number, PosterFrame, number]>([
  [0.2, 'poster', 0.19],
  [2, 'poster', 0.25],
  [5, 'poster', 0.4],
  [30, 'poster', 1],
  [30, 'first', 0],
  [Number.POSITIVE_INFINITY, 'poster', 0],
])('a video of %f s gets its %s from %f s', ([duration, frame, time]) => {
  expect(posterTime(duration, frame)).toBeCloseTo(time)
})

test('the page takes the picture of a video itself', async () => {
  const source = newSource()
  serveMedia({ [source]: { file: await (await fetch(harbour)).blob() } })
  const { objectUrl, bytes } = await capturePoster(source, 'poster')
  const picture = Object.assign(new Image(), { src: objectUrl })
  await picture.decode()
  expect([picture.naturalWidth, picture.naturalHeight, bytes]).toEqual([640, 360, 640 * 360 * 4])
  const context = document.createElement('canvas').getContext('2d')!
  // The whole picture goes into one pixel, so a black frame would leave its channels near 0.
  context.drawImage(picture, 0, 0, 1, 1)
  expect(Math.max(...context.getImageData(0, 0, 1, 1).data.slice(0, 3))).toBeGreaterThan(20)
  URL.revokeObjectURL(objectUrl)
})
