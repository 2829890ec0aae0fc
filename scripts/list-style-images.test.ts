import { expect, test } from 'vitest'
import { BUNDLED_STYLE_IMAGE_HASHES } from '#schema/production/styles/style-image-hashes'
import { listStyleImages } from './list-style-images.mjs'

test('every style image that ships is known, so that none is sent to a generator', () => {
  expect([...BUNDLED_STYLE_IMAGE_HASHES]).toEqual(listStyleImages())
})
