/*
 * Loads the picture module twice with an emptied module cache, and expects different bytes for the
 * same input.
 */
import { expect, test, vi } from 'vitest'

test('a picture of the same words is another file after a restart', async () => {
  const restartAndDraw = async () => {
    vi.resetModules()
    const { makeSamplePicture } = await import('./sample-media')
    return makeSamplePicture({ width: 512, height: 512, label: 'Harbour' })
  }
  expect(await restartAndDraw()).not.toEqual(await restartAndDraw())
})
