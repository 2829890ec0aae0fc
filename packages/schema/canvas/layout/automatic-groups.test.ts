import { expect, test } from 'vitest'
import { getScriptAssetGroupId, getScriptBatchGroupId } from '../canvas-group-rules'
import { createSampleGroup, createSampleWindow } from '../sample-canvas'
import { upsertAutomaticGroupForWindowIds, upsertAutomaticScriptAssetGroups } from './automatic-groups'
import { clampWindowPositionToGroup, recalculateGroupBoundsForWindowResize } from './group-frames'

const now = '2024-06-01T00:00:00.000Z'
const windows = ['a', 'b', 'c', 'd'].map((id, index) => createSampleWindow({ id, x: index * 400 }))
const [a, b, c, d] = windows as [(typeof windows)[0], (typeof windows)[0], (typeof windows)[0], (typeof windows)[0]]
const characters = getScriptAssetGroupId('script', 'character')
const scenes = getScriptAssetGroupId('script', 'scene')
const list = (groups: { id: string; title: string; windowIds: string[] }[]) =>
  groups.map(({ id, title, windowIds }) => [id, title, windowIds])

function upsertAssets(groups: Parameters<typeof upsertAutomaticScriptAssetGroups>[0]['groups'], character: string[], scene: string[]) {
  const formatTitle = (kind: string, count: number) => `${count} ${kind}`
  return upsertAutomaticScriptAssetGroups({
    ...{ groups, windows, now, formatTitle },
    scriptWindowId: 'script',
    windowIdsByKind: { character, scene, prop: [] },
  })
}

test("assets are grouped by kind, except those in the user's own groups", () => {
  const own = createSampleGroup('mine', [a, b])
  const combined = createSampleGroup(getScriptBatchGroupId('script', 'assets'), [c, d])
  const groups = upsertAssets([combined, own], ['a', 'c', 'deleted'], ['d'])
  expect(groups[0]).toBe(own)
  expect(list(groups.slice(1))).toEqual([
    [characters, '1 character', ['c']],
    [scenes, '1 scene', ['d']],
  ])
  const moved = upsertAssets(groups, [], ['d', 'c'])
  expect(list(moved.slice(1))).toEqual([[scenes, '2 scene', ['d', 'c']]])
  expect(moved[1]).toMatchObject({ x: 800 - 36, y: -36, width: 720 + 72, height: 392, createdAt: now })
})

test('a group of the same nodes is taken over, and others keep what is left of them', () => {
  const same = createSampleGroup('same', [b, a], { backgroundColor: 'blue' })
  const larger = createSampleGroup('larger', [b, c, d])
  const upsert = (windowIds: string[]) =>
    upsertAutomaticGroupForWindowIds({ groups: [same, larger], windows, now, groupId: 'new', title: 'Shots', windowIds })
  expect(list(upsert(['a', 'b']))).toEqual([
    ['larger', 'larger', ['c', 'd']],
    ['same', 'Shots', ['a', 'b']],
  ])
  expect(upsert(['a', 'b'])[1]).toMatchObject({ backgroundColor: 'blue', createdAt: same.createdAt, updatedAt: now })
  expect(upsert(['a'])).toEqual([same, larger])
})

test('frames follow a resized member', () => {
  const groups = [createSampleGroup('with', [a, b]), createSampleGroup('without', [c, d])]
  const resized = windows.map((window) => (window.id === 'b' ? { ...window, height: 900 } : window))
  expect(recalculateGroupBoundsForWindowResize(groups, resized, 'b', now)).toEqual([
    { ...groups[0], height: 972, updatedAt: now },
    groups[1],
  ])
})

const group = { x: 0, y: 0, width: 1000, height: 600 }
const drags = [
  { name: 'stops at the left and the bottom', width: 320, to: { x: -500, y: 900 }, expected: { x: 36, y: 600 - 36 - 320 } },
  { name: 'moves freely inside', width: 320, to: { x: 200, y: 100 }, expected: { x: 200, y: 100 } },
  { name: 'keeps what is too wide at the left edge', width: 1200, to: { x: -100, y: 100 }, expected: { x: 36, y: 100 } },
]
for (const { name, width, to, expected } of drags) {
  test(`dragging inside a group ${name}`, () => expect(clampWindowPositionToGroup({ ...a, width }, to, group)).toEqual(expected))
}
