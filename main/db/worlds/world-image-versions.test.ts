/*
 * Checks how the image versions of an asset are recorded, recognised again and switched, by way of
 * the repository on a test world of its own for each test. Two blobs are registered beforehand; a
 * hash that is not registered serves to make a write fail halfway.
 */
import { expect, test } from 'vitest'
import { openTestWorld, testBlobHash } from '../test-world'
import type { NewImageVersion } from './world-image-versions'

/**
 * `record()` without input repeats the same generated image of `prop_1`, so a test names just the
 * fields that it varies. `currentIds` returns a list, so that two current versions at once would
 * show up.
 */
function openVersions() {
  const opened = openTestWorld()
  const { worlds, worldId } = opened
  worlds.ensureAssetBlob({ blobHash: testBlobHash(1) })
  worlds.ensureAssetBlob({ blobHash: testBlobHash(2) })
  const record = (input: Partial<NewImageVersion> = {}) =>
    worlds.recordAssetImageVersion({
      worldId,
      entityKind: 'prop',
      entityId: 'prop_1',
      blobHash: testBlobHash(1),
      source: 'generated',
      generationPrompt: 'a rope',
      generationSource: { model: 'm', seed: 1 },
      ...input,
    })
  const currentIds = () => worlds.listAssetImageVersions(worldId).flatMap((version) => (version.isCurrent ? [version.id] : []))
  return { ...opened, record, currentIds }
}

test('an image that comes back is the version it was, with the newer texts', () => {
  const { record, currentIds } = openVersions()
  const first = record({ description: 'Old rope', basePrompt: 'rope', createdAt: '2026-01-01T00:00:00.000Z' })
  const other = record({ blobHash: testBlobHash(2) })
  expect(currentIds()).toEqual([other.id])
  // No `basePrompt` and no `createdAt` are given here, yet the result keeps both from the first
  // recording: missing texts do not erase stored ones.
  expect(record({ description: 'New rope' })).toEqual({ ...first, description: 'New rope' })
  expect(currentIds()).toEqual([first.id])
})

// The fourth case has the same keys in another order. Sources are compared as JSON text, so this
// counts as a different one.
test.each<[string, Partial<NewImageVersion>]>([
  ['another prompt', { generationPrompt: 'a wet rope' }],
  ['an unknown prompt', { generationPrompt: null }],
  ['another source', { source: 'uploaded' }],
  ['another generation source text', { generationSource: { seed: 1, model: 'm' } }],
  ['another entity', { entityId: 'prop_2' }],
])('%s makes another version of the same image', (_name, input) => {
  const { record } = openVersions()
  // With an empty prompt as the base, the null case shows that '' and NULL are told apart.
  const version = record({ generationPrompt: '' })
  expect(record({ generationPrompt: '', ...input }).id).not.toBe(version.id)
})

test('marking an older version makes it the only current one; a failed change leaves the current one alone', () => {
  const { worlds, worldId, record, currentIds } = openVersions()
  const first = record()
  const second = record({ blobHash: testBlobHash(2) })
  expect(() => worlds.markAssetImageVersionCurrent({ ...first, id: 'asset_version_0' })).toThrow(
    'World asset image version asset_version_0 was not found.',
  )
  // Both failures come after the current flag was cleared inside the transaction; the rollback
  // gives it back to `second`.
  expect(() => record({ blobHash: testBlobHash(404) })).toThrow('FOREIGN KEY')
  expect(currentIds()).toEqual([second.id])
  expect(worlds.markAssetImageVersionCurrent(first).isCurrent).toBe(true)
  expect(currentIds()).toEqual([first.id])
  worlds.clearCurrentAssetImageVersion(worldId, 'prop', 'prop_1')
  expect(currentIds()).toEqual([])
})
