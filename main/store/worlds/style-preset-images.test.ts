import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { libraryWorldStylePresets, selectableWorldStylePresets, worldStylePresets } from '#schema/production/styles/world-style-catalogue'
import { readBundledWorldStyleAnchorFiles, StylePresetImages } from './style-preset-images'
import { openTestStore, recordChanges } from '../test-store'

const webp = (content: string) => `RIFF????WEBP${content}`

/** The folder of a preset's anchors, with these files in it. */
function writeAnchors(files: Record<string, string>, presetId = 'noir_suspense') {
  const root = mkdtempSync(join(tmpdir(), 'tovan-styles-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const folder = join(root, 'style-anchors', presetId)
  mkdirSync(folder, { recursive: true })
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content)
  return { root, folder }
}

test('every preset ships a cover, and every selectable one examples of its style', async () => {
  const store = openTestStore()
  const images = new StylePresetImages(store, resolve('renderer'))
  for (const { id } of [...worldStylePresets, ...libraryWorldStylePresets]) {
    const cover = await images.storeBundledWorldStylePreset(id)
    expect(cover).toMatchObject({ kind: 'image', mimeType: 'image/webp', fileName: `${id}.webp` })
    const isSelectable = selectableWorldStylePresets.some((preset) => preset.id === id)
    expect((await images.storeBundledWorldStylePresetAnchors(id)).length > 0).toBe(isSelectable)
  }
  await expect(images.storeBundledWorldStylePreset('../noir')).rejects.toThrow('Unknown bundled style preset: ../noir')
  await expect(images.storeBundledWorldStylePresetAnchors('../noir')).rejects.toThrow('Unknown bundled style preset: ../noir')
})

test('examples are stored once for each workspace, and again when they were deleted', async () => {
  const store = openTestStore()
  const { root, folder } = writeAnchors({ 'b.WEBP': webp('second'), 'a.webp': webp('first'), 'notes.txt': '' })
  const images = new StylePresetImages(store, root)
  const changes = recordChanges(store)
  const storeBoth = () => images.storeBundledWorldStylePresetAnchors('noir_suspense')
  const [anchors] = await Promise.all([storeBoth(), storeBoth()])
  expect(anchors.map(({ fileName, sizeBytes }) => [fileName, sizeBytes])).toEqual([
    ['noir_suspense-style-anchor-1.webp', webp('first').length],
    ['noir_suspense-style-anchor-2.webp', webp('second').length],
  ])
  expect(anchors[1]).toMatchObject({ presetId: 'noir_suspense', anchorPresetId: 'noir_suspense' })
  expect(changes).toHaveLength(2)

  store.setAccessContext('mei')
  await storeBoth()
  expect(store.blobs.listAccessibleAssetBlobHashes()).toHaveLength(2)
  rmSync(anchors[0]!.filePath)
  await storeBoth()
  expect(store.blobs.getAssetFile(anchors[0]!.blobHash)).not.toBeNull()

  store.setAccessContext('lin')
  rmSync(folder, { recursive: true })
  await expect(storeBoth()).rejects.toThrow('ENOENT')
  mkdirSync(folder)
  writeFileSync(join(folder, '01.webp'), webp('new'))
  expect(await storeBoth()).toHaveLength(1)
})

const MISCOUNT = 'Bundled style preset noir_suspense must provide 1-3 style anchors (noir_suspense).'
const four = Object.fromEntries(['1', '2', '3', '4'].map((name) => [`${name}.webp`, webp(name)]))
test.each([
  { name: 'no example', files: { 'notes.txt': '' }, message: MISCOUNT },
  { name: 'four examples', files: four, message: MISCOUNT },
  { name: 'another image format', files: { '1.webp': webp('ok'), '2.webp': 'GIF89a' }, message: 'anchor: noir_suspense/2.webp' },
])('refuses $name', async ({ files, message }) => {
  const { root } = writeAnchors(files)
  await expect(readBundledWorldStyleAnchorFiles(join(root, 'style-anchors'), 'noir_suspense')).rejects.toThrow(message)
})
