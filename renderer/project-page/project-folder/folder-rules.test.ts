import { expect, test } from 'vitest'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { findFolderNodePosition } from '../../workbench/node-actions/find-folder-node-position'
import { groupFolderNodes } from './folder-groups'
import { localFileRevealTargetForNode } from '../../nodes/node-reveal-target'

const NODES = [
  createSampleWindow({ id: 'old', type: 'of-an-earlier-version', title: 'Old rain' }),
  createSampleWindow({ id: 'board', type: 'image-generation', title: 'Rain board', data: { targetAsset: { kind: 'motion_board' } } }),
  createSampleWindow({ id: 'image', type: 'image-generation', title: 'RAIN' }),
  createSampleWindow({ id: 'text', title: 'Chapter' }),
]
const searches = [
  {
    search: '  ',
    expected: { 'text-editor': 'text', 'image-generation': 'image', 'storyboard-guide-board': 'board', 'of-an-earlier-version': 'old' },
  },
  { search: ' rain ', expected: { 'image-generation': 'image', 'storyboard-guide-board': 'board', 'of-an-earlier-version': 'old' } },
  { search: 'snow', expected: {} },
]
for (const { search, expected } of searches) {
  test(`nodes are grouped by type for "${search}"`, () => {
    const groups = groupFolderNodes(NODES, search).map(({ type, nodes }) => [type, nodes.map(({ id }) => id).join()])
    expect(groups).toEqual(Object.entries(expected))
  })
}

const SIZE = { width: 200, height: 100 }
const at = (x: number, y: number): CanvasWindow => createSampleWindow({ id: `${x} ${y}`, x, y, ...SIZE })
const places = [
  { name: 'the middle of an empty canvas', windows: [], expected: { x: 300, y: 250 } },
  { name: 'the next of four slots in a row', windows: [at(300, 250), at(548, 250)], expected: { x: 796, y: 250 } },
  { name: 'a slot that keeps exactly the gap', windows: [at(548, 300)], expected: { x: 300, y: 250 } },
  { name: 'not one that is a pixel short of it', windows: [at(547, 300)], expected: { x: 795, y: 250 } },
  { name: 'beside everything when no slot is free', windows: [{ ...at(0, 0), width: 9000, height: 9000 }], expected: { x: 9048, y: 250 } },
  { name: 'a far zoomed out canvas counts as 10 %', zoom: 0.05, windows: [], expected: { x: 3900, y: 2950 } },
]
for (const { name, windows, zoom = 1, expected } of places) {
  test(`new nodes take ${name}`, () => {
    const document = createSampleDocument(windows, { viewport: { x: 0, y: 0, zoom } })
    expect(findFolderNodePosition(document, { defaultSize: SIZE }, { width: 800, height: 600 })).toEqual(expected)
  })
}

test('the file of a world asset lies with its world', () => {
  const asset = createSampleWindow({ id: 'a', type: 'world-asset', data: { worldId: 'w', entityId: 'e' } })
  expect(localFileRevealTargetForNode(asset, 'p')).toEqual({ kind: 'asset', entityId: 'e', parentId: 'w' })
  expect(localFileRevealTargetForNode({ ...asset, data: {} }, 'p')).toEqual({ kind: 'node', entityId: 'a', parentId: 'p' })
})
