import { expect, test } from 'vitest'
import {
  getRenderableImageUrl,
  resolveVisibleWorldAssetImageSource,
  visibleImageGenerationUrl,
  visibleStoredImageUrl,
} from './visible-images'

const image = { imageBlobHash: 'sha256:lin' }
const done = { status: 'complete', imageBlobHash: 'sha256:made' }

const pictures: { name: string; shown: unknown; expected: unknown }[] = [
  { name: 'an image node', shown: visibleImageGenerationUrl({ ...image, imageUrl: 'https://a/b' }), expected: 'tovan://blob/sha256:lin' },
  { name: 'an image that is only linked', shown: visibleImageGenerationUrl({ imageUrl: 'https://a/b' }), expected: 'https://a/b' },
  { name: 'a style target', shown: visibleImageGenerationUrl({ ...image, targetAsset: { kind: 'style_ref' } }), expected: null },
  { name: 'a style role', shown: visibleImageGenerationUrl({ ...image, generationSource: { referenceRole: 'style' } }), expected: null },
  {
    name: 'an attachment',
    shown: visibleStoredImageUrl({ blobHash: 'sha256:lin', previewUrl: null, generationSource: { source: 'local_import' } }),
    expected: 'tovan://blob/sha256:lin',
  },
  {
    name: 'a style attachment',
    shown: visibleStoredImageUrl({ blobHash: 'sha256:lin', previewUrl: null, generationSource: { sourceKind: 'world-reference:style' } }),
    expected: null,
  },
  {
    name: 'a world asset with a newer generation',
    shown: resolveVisibleWorldAssetImageSource({ previewBlobHash: 'sha256:lin', imageGeneration: done }),
    expected: { blobHash: 'sha256:lin', sourceUrl: null },
  },
  {
    name: 'a generated world asset',
    shown: resolveVisibleWorldAssetImageSource({ imageGeneration: done }),
    expected: { blobHash: 'sha256:made', sourceUrl: null },
  },
  {
    name: 'a generated image that could not be stored',
    shown: resolveVisibleWorldAssetImageSource({ imageGeneration: { ...done, assetStoreError: 'Disk full' } }),
    expected: { blobHash: null, sourceUrl: null },
  },
  {
    name: 'a world asset that shows a style',
    shown: resolveVisibleWorldAssetImageSource({ imageGeneration: { ...done, generationSource: { targetKind: 'style_ref' } } }),
    expected: { blobHash: null, sourceUrl: null },
  },
]
test.each(pictures)('$name', ({ shown, expected }) => expect(shown).toEqual(expected))

test('the stand-in of early versions is no picture, and other drawings are', () => {
  const drawing =
    '<svg xmlns="http://www.w3.org/2000/svg" width="960" height="640"><rect width="960" height="640" fill="black"/><path d="M0 0C240 430 360 470 492 380"/></svg>'
  const url = (svg: string) => `data:image/svg+xml,${encodeURIComponent(svg)}`
  expect(getRenderableImageUrl(url(drawing))).toBeNull()
  expect(getRenderableImageUrl(url('<svg/>'))).toBe(url('<svg/>'))
  expect(getRenderableImageUrl('data:image/svg+xml,%E0%A4%A')).toBe('data:image/svg+xml,%E0%A4%A')
})
