/*
 * Checks where new shot videos and assets land around a script node, and that neither they nor the
 * frames of their groups overlap what stands already. The layout functions return a new list of
 * windows, so the tests with several steps feed each result into the next call, together with the
 * ids that stand by then. Expected positions are worked out from the script's box and the shared
 * gaps.
 */
import { expect, test } from 'vitest'
import { getBoundsForItems, rectsIntersect } from '../canvas-bounds'
import type { CanvasWindow } from '../canvas-document'
import { groupFramePadding } from '../canvas-group-rules'
import { createSampleWindow } from '../sample-canvas'
import { columnGap, DEFAULT_GROUP_LAYOUT_GAP, derivedModuleGap, rowGap, scriptBatchGroupEdgeGap } from './layout-gaps'
import { arrangeNewScriptAssetWindowsByKind, arrangeNewScriptVideoWindows, type WindowIdsByAssetKind } from './script-batches'

/**
 * The right and bottom edges are both at 1000 + 569 = 1569, the number that the expectations below
 * start from.
 */
const script = createSampleWindow({ id: 'script', type: 'script', x: 1000, y: 1000, width: 569, height: 569 })
const asset = (id: string) => createSampleWindow({ id, type: 'world-asset', width: 262, height: 262 })
const find = (windows: readonly CanvasWindow[], id: string) => windows.find((window) => window.id === id)!

function arrangeAssets(windows: readonly CanvasWindow[], ids: Partial<WindowIdsByAssetKind>, existingWindowIds: string[] = []) {
  const windowIdsByKind = { character: [], scene: [], prop: [], ...ids }
  return arrangeNewScriptAssetWindowsByKind({ windows, windowIdsByKind, existingWindowIds, scriptWindow: script })
}

test('shot videos begin beside their script, and later ones continue below', () => {
  const videos = ['v1', 'v2', 'v3'].map((id) => createSampleWindow({ id, type: 'video-generation', width: 569, height: 320 }))
  const arrange = (windows: readonly CanvasWindow[], newWindowIds: string[], existingWindowIds: string[]) =>
    arrangeNewScriptVideoWindows({ windows, newWindowIds, existingWindowIds, scriptWindow: script })
  // The order of the ids decides the places, not that of the windows: v2 comes first at x 1665 and
  // v1 next at 2330. The id without a node leaves no empty place.
  const first = arrange([script, ...videos], ['v2', 'gone', 'v1'], [])
  expect(find(first, 'v2')).toMatchObject({ x: 1569 + columnGap, y: 1000 })
  expect(find(first, 'v1')).toMatchObject({ x: 1569 + columnGap + 569 + columnGap, y: 1000 })
  expect(find(arrange(first, ['v3'], ['v1', 'v2']), 'v3')).toMatchObject({ x: 1569 + columnGap, y: 1320 + rowGap })
  // With nothing to place, the very same array comes back, so callers can compare by identity.
  expect(arrange(first, [], ['v1'])).toBe(first)
})

test("an episode's shot videos cover neither those of another one nor what stands beside them", () => {
  const videos = (script: string, count: number) =>
    Array.from({ length: count }, (_, at) =>
      createSampleWindow({
        id: `${script}-${at}`,
        type: 'video-generation',
        width: 569,
        height: 320,
        data: { sourceScriptWindowId: script },
      }),
    )
  const idsOf = (nodes: readonly CanvasWindow[]) => nodes.map(({ id }) => id)
  const [first, second, third, later] = [videos('script', 9), videos('next', 5), videos('last', 1), videos('script', 12).slice(9)]
  // The scripts begin 700 apart, while three videos of 320 in a column already take 960, so a
  // large grid reaches down beside the next script.
  const [next, last] = ['next', 'last'].map((id, at) => ({ ...script, id, y: 1700 + at * 700 }))
  let windows: readonly CanvasWindow[] = [script, next!, last!]
  const add = (scriptWindow: CanvasWindow, added: CanvasWindow[], existing: CanvasWindow[] = []) => {
    const given = { windows: [...windows, ...added], newWindowIds: idsOf(added), existingWindowIds: idsOf(existing) }
    windows = arrangeNewScriptVideoWindows({ ...given, scriptWindow })
  }
  add(script, first)
  add(next!, second)
  add(last!, third)
  // These three arrive when the other episodes have their places, so the room below the first nine
  // may be taken.
  add(script, later, first)
  // Frames are compared rather than single videos, since padding can overlap where the nodes
  // don't. Both batches of the first script share one frame.
  const frames = [[...first, ...later], second, third].map(
    (nodes) =>
      getBoundsForItems(
        nodes.map(({ id }) => find(windows, id)),
        groupFramePadding,
      )!,
  )
  const boxes = [script, next!, last!, ...frames]
  // Each box is compared only with those after it, so no pair counts twice and no box meets
  // itself.
  expect(boxes.flatMap((box, at) => boxes.slice(at + 1).filter((other) => rectsIntersect(box, other)))).toEqual([])
})

test('assets stand below and to the left of their script, one kind below the other', () => {
  const arranged = arrangeAssets([script, asset('mara'), asset('street'), asset('lamp')], {
    character: ['mara'],
    scene: ['street', 'lamp'],
  })
  // 1569 + 36 for the frame's padding + 48 between frames = 1653.
  const y = 1569 + 36 + scriptBatchGroupEdgeGap
  expect(find(arranged, 'mara')).toMatchObject({ x: 1000 - derivedModuleGap - 262, y })
  const gap = DEFAULT_GROUP_LAYOUT_GAP
  // Two assets and their gap are 588 wide, so the grid begins at 1000 - 96 - 588 = 316. The 72 is
  // the padding of two frames, that below mara and that above street, which gives y 2035.
  expect(find(arranged, 'street')).toMatchObject({ x: 1000 - derivedModuleGap - 262 * 2 - gap, y: y + 262 + 72 + scriptBatchGroupEdgeGap })
})

test('assets that come later cover nothing', () => {
  const ids = { scene: ['street'], prop: ['lamp'] }
  let windows = arrangeAssets([script, ...Object.values(ids).flat().map(asset)], ids)
  const add = (kind: keyof WindowIdsByAssetKind, id: string, others: Partial<WindowIdsByAssetKind>) => {
    // Read before the new asset is added, because an id listed as existing would not be laid out.
    const existing = windows.map((window) => window.id)
    windows = arrangeAssets([...windows, asset(id)], { ...others, [kind]: [...(others[kind] ?? []), id] }, existing)
  }
  // The first two assets stand at y 1653 and 2035. No place was kept for characters, so mara has
  // to pass both and lands at 2417.
  add('character', 'mara', ids)
  // The place below street is blocked, so harbour goes to its left, at x 642 - 64 - 262 = 316.
  add('scene', 'harbour', { ...ids, character: ['mara'] })
  add('character', 'chen', { ...ids, scene: ['street', 'harbour'], character: ['mara'] })
  const covered = windows.flatMap((window, index) => windows.slice(index + 1).filter((other) => rectsIntersect(window, other)))
  expect(windows).toHaveLength(6)
  expect(covered).toEqual([])
})

test('assets keep out of the frame of another group, also where it has an empty place', () => {
  // Mara would start at x 642 and y 1653, inside this frame, and moves below it to 2100 + 72 + 48
  // = 2220. No window stands in the frame, so only otherGroups can keep her out.
  const frame = { x: 400, y: 1200, width: 400, height: 900 }
  const [windowIdsByKind, otherGroups] = [{ character: ['mara'], scene: ['street'], prop: [] }, [frame]]
  const windows = [script, asset('mara'), asset('street')]
  const arranged = arrangeNewScriptAssetWindowsByKind({
    windows,
    windowIdsByKind,
    otherGroups,
    existingWindowIds: [],
    scriptWindow: script,
  })
  expect(arranged.filter((window) => rectsIntersect(window, frame))).toEqual([])
})
