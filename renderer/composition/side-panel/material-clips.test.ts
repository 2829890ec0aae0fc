/*
 * Checks where a material is placed when it is added to the film, and when it keeps its node and
 * its trim.
 */
import { expect, test } from 'vitest'
import { createSampleClip } from '#schema/canvas/composition/sample-clip'
import { createClipOfMaterial } from './material-clips'

test("a node's video is put back as its shot is planned, and a second one beside it plays whole and belongs to no node", () => {
  const material = createSampleClip('material', { sourceWindowId: 'video', trimEnd: 4, trimSource: 'source_editorial' })
  const other = createSampleClip('other')
  const back = createClipOfMaterial(material, [other])
  // The other clip ends at 6 s. This one starts there and, trimmed to 4 s, ends at 10 s, where the
  // second begins.
  expect(back).toMatchObject({ sourceWindowId: 'video', trimEnd: 4, trimSource: 'source_editorial', startOffset: 6 })
  const second = createClipOfMaterial(material, [other, back])
  expect(second).toMatchObject({ trimEnd: 6, trimSource: 'manual', startOffset: 10 })
  expect(second.sourceWindowId).toBeUndefined()
})
