/*
 * Draws a white overlay of 160 × 90 onto a black film of 180 × 320 and reads one column of pixels
 * to find the rows it covers.
 */
import { expect, test } from 'vitest'
import { createSampleClip } from '#schema/canvas/composition/sample-clip'
import { compositeLayersOntoCanvas } from './composite-layers'

const createPicture = (colour: string, width: number, height: number) => {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')!
  context.fillStyle = colour
  context.fillRect(0, 0, width, height)
  return { context, layer: { source: canvas, width, height } }
}

// At full width the overlay is 180 × 101.25, so in the middle it spans 109.375 to 210.625. At half
// scale it is 50.625 high. Rows covered by more than half count as white.
test.each([
  { name: 'in the middle when it is as wide as the film', place: {}, from: 109, to: 211 },
  { name: 'at the bottom', place: { scale: 0.5, x: 0, y: 0.5 }, from: 269, to: 320 },
  { name: 'at the top', place: { scale: 0.5, x: 0, y: 0 }, from: 0, to: 51 },
])('a wide overlay keeps its shape in an upright film, $name', ({ place, from, to }) => {
  const [film, wide] = [createPicture('black', 180, 320), createPicture('white', 160, 90)]
  compositeLayersOntoCanvas(film.context, [{ clip: createSampleClip('a', { track: 1, ...place }), ...wide.layer }], 1)
  const column = Array.from({ length: 320 }, (_, y) => film.context.getImageData(10, y, 1, 1).data[0]! > 128)
  // The + 1 makes the end exclusive, like `to`.
  expect([column.indexOf(true), column.lastIndexOf(true) + 1]).toEqual([from, to])
})
