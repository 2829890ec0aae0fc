/*
 * Checks which picture or film a node offers for preview, from its type and its stored data. A
 * table covers the default behaviour, one test per row, and a last test passes its own resolver
 * for world assets. Hashes are built from a single repeated character, so an expected address
 * shows at once which field it came from.
 */
import { expect, test } from 'vitest'
import { resolveCanvasNodeMediaPreviewDetails as resolve } from './media-preview-details'

/**
 * 64 characters after the prefix, the length of a SHA-256 digest in hex.
 */
const hash = (digit: string) => `sha256:${digit.repeat(64)}`
const url = (digit: string) => `tovan://blob/${hash(digit)}`
/**
 * Hash a is the film and b its poster. Each case adds the source hash that decides whether the
 * poster belongs to the film.
 */
const video = (data: object) => ({ type: 'video-generation', data: { videoBlobHash: hash('a'), videoPosterBlobHash: hash('b'), ...data } })

const cases = [
  {
    name: 'a video has the poster that was made from it',
    node: video({ videoPosterSourceBlobHash: hash('a') }),
    expected: { kind: 'video', src: url('a'), poster: url('b'), videoBlobHash: hash('a') },
  },
  {
    name: 'but not the one of an earlier video',
    node: video({ videoPosterSourceBlobHash: hash('c') }),
    expected: { kind: 'video', src: url('a'), poster: undefined, videoBlobHash: hash('a') },
  },
  {
    name: 'a video that is kept elsewhere is known by its address alone',
    node: { type: 'video-generation', data: { resultUrl: 'https://example.com/a.mp4', videoPosterBlobHash: hash('b') } },
    expected: { kind: 'video', src: 'https://example.com/a.mp4', poster: undefined, videoBlobHash: undefined },
  },
  { name: 'an image', node: { type: 'image-generation', data: { imageBlobHash: hash('d') } }, expected: { kind: 'image', src: url('d') } },
  {
    name: 'a picture that only shows a style is none',
    node: { type: 'image-generation', data: { imageBlobHash: hash('d'), targetAsset: { kind: 'style_ref' } } },
    expected: null,
  },
  {
    name: 'a world asset',
    node: { type: 'world-asset', data: { previewBlobHash: hash('e') } },
    expected: { kind: 'image', src: url('e') },
  },
  {
    name: 'a world asset that is gone',
    node: { type: 'world-asset', data: { previewBlobHash: hash('e'), availability: 'unavailable' } },
    expected: null,
  },
  { name: 'other nodes', node: { type: 'audio', data: { audioBlobHash: hash('f') } }, expected: null },
]
// toEqual treats a key set to undefined like a missing one, so the undefined posters above would
// also match a result without that key.
for (const { name, node, expected } of cases) test(name, () => expect(resolve(node)).toEqual(expected))

// The resolver's answer replaces the node's own data: hash 1 wins over the stored e, and null
// means no preview although e is still there.
test('what the world says of an asset counts', () => {
  const node = { type: 'world-asset', data: { previewBlobHash: hash('e') } }
  expect(resolve(node, (data) => ({ ...data, previewBlobHash: hash('1') }))?.src).toBe(url('1'))
  expect(resolve(node, () => null)).toBeNull()
})
