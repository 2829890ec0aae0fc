import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { collectGroupMediaPackageItems } from './group-media-package'

test("a group's download holds its finished images and videos in the group's order", () => {
  const windows = [
    createSampleWindow({ id: 'note' }),
    createSampleWindow({ id: 'unmade', type: 'image-generation' }),
    createSampleWindow({ id: 'picture', type: 'image-generation', data: { imageBlobHash: 'sha256:1' } }),
    createSampleWindow({ id: 'clip', type: 'video-generation', data: { videoBlobHash: 'sha256:2' } }),
  ]
  expect(collectGroupMediaPackageItems({ windowIds: ['deleted', 'clip', 'note', 'unmade', 'picture'] }, windows)).toEqual([
    { blobHash: 'sha256:2', kind: 'video', fileName: 'clip' },
    { blobHash: 'sha256:1', kind: 'image', fileName: 'picture' },
  ])
  expect(collectGroupMediaPackageItems(undefined, windows)).toEqual([])
})
