/*
 * Pins down the limits at which the plan changes: what is visible, near, filled, in full detail or
 * allowed to load media. Nodes are laid out so that some fall just inside a limit and others just
 * outside it. Most cases use zoom 1 and no offset, where world units equal screen pixels and the
 * numbers can be compared with the screen directly.
 */
import { expect, test } from 'vitest'
import { createSampleConnection, createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import {
  type CanvasRenderPlanInput,
  createCanvasRenderPlan,
  getConnectionBounds,
  getViewportWorldCenter,
  getVisibleWorldBounds,
} from './canvas-render-plan'

const SCREEN = { width: 1000, height: 800 }

/** A node of 100 × 100 world units. */
const node = (id: string, x: number, y = 0) => createSampleWindow({ id, x, y, width: 100, height: 100 })

/**
 * Fills in an empty canvas and reduces the plan to ids. The sets become arrays, so the comparisons
 * check their order, too.
 */
function plan(input: Partial<CanvasRenderPlanInput>) {
  const viewport = { x: 0, y: 0, zoom: 1 }
  const planned = createCanvasRenderPlan({ windows: [], connections: [], groups: [], viewport, viewportSize: SCREEN, ...input })
  const ids = (items: readonly { id: string }[]) => items.map(({ id }) => id)
  return {
    detail: planned.detail,
    connections: ids(planned.connections),
    groups: ids(planned.groups),
    full: [...planned.fullDetailWindowIds],
    visible: [...planned.visibleWindowIds],
    media: [...planned.mediaWindowIds],
  }
}

test('nodes in sight and pinned ones have full detail until the canvas is too small to read', () => {
  // The first node ends at -100 + 100 = 0, exactly on the screen's left edge, and merely touching
  // doesn't count as visible. The pinned one gets full detail without being visible.
  const windows = [node('touching', -100), node('near', 400), node('far', 5000), node('further', 6000)]
  const pinnedWindowIds = ['far']
  expect(plan({ windows, pinnedWindowIds })).toMatchObject({ detail: 'full', visible: ['near'], full: ['near', 'far'] })
  // The limit of 0.35 itself still belongs to full detail.
  expect(plan({ windows, pinnedWindowIds, viewport: { x: 0, y: 0, zoom: 0.35 } })).toMatchObject({ detail: 'full' })
  expect(plan({ windows, pinnedWindowIds, viewport: { x: 0, y: 0, zoom: 0.3499 } })).toMatchObject({ detail: 'summary', full: [] })
  expect(plan({ windows, pinnedWindowIds, forceSummary: true })).toMatchObject({ detail: 'summary', visible: ['near'], full: [] })
})

test('media load a little beyond the screen, the nearest first when there is a limit', () => {
  // In full detail the margin is 180 pixels, so the area ends at 1180: a node at 1170 is inside,
  // one at 1180 only touches. A summary's margin of 300 moves the edge to 1300 and takes in all
  // four.
  const windows = [node('beyond', 1170), node('corner', 0), node('middle', 450, 350), node('outside', 1180)]
  expect(plan({ windows }).media).toEqual(['beyond', 'corner', 'middle'])
  expect(plan({ windows, forceSummary: true }).media).toHaveLength(4)
  // The middle node's centre is the screen's centre, at distance 0. The corner node comes next
  // because it is visible, which counts before distance.
  expect(plan({ windows, maxMediaWindowCount: 2 }).media).toEqual(['middle', 'corner'])
  expect(plan({ windows, maxMediaWindowCount: 0 }).media).toEqual([])
})

test('of thousands of nodes only those around the screen are drawn with what they hold', () => {
  const row = Array.from({ length: 400 }, (_, index) => node(`${index}`, index * 110))
  const draw = (windows: typeof row, zoom = 1) =>
    createCanvasRenderPlan({
      ...{ windows, connections: [], groups: [], pinnedWindowIds: ['399'] },
      ...{ viewport: { x: 0, y: 0, zoom }, viewportSize: SCREEN },
    })
  // The near area reaches one screen width further, to 2000. Node 18 starts at 1980 and is in,
  // node 19 at 2090 is out, which leaves 19 nodes and the pinned one.
  const around = [...row.slice(0, 19).map(({ id }) => id), '399']
  expect([...draw(row).nearWindowIds]).toEqual(around)
  expect([...draw(row).filledWindowIds]).toEqual(around)
  expect(draw(row.slice(0, 300)).filledWindowIds.size).toBe(300)
  // At this zoom the near area ends at 2000 / 0.04 = 50,000, beyond the last node at 43,890. The
  // nodes are only 4 pixels high, below the least of 10, so just the pinned one is filled. With
  // 300 nodes or fewer, height doesn't matter.
  const fromAfar = draw(row, 0.04)
  expect([fromAfar.nearWindowIds.size, [...fromAfar.filledWindowIds]]).toEqual([400, ['399']])
  expect(draw(row.slice(0, 300), 0.05).filledWindowIds.size).toBe(300)
})

test('small nodes show what they hold unless there are very many of them', () => {
  const countFilled = (count: number, zoom = 0.15) => {
    const windows = Array.from({ length: count }, (_, index) => node(`${index}`, (index % 30) * 110, Math.floor(index / 30) * 110))
    const view = { viewport: { x: 0, y: 0, zoom }, viewportSize: SCREEN }
    return createCanvasRenderPlan({ windows, connections: [], groups: [], ...view }).filledWindowIds.size
  }
  // Nodes are 15 pixels high here. That is enough for 600 of them, but above 600 near nodes the
  // least height rises to 20.
  expect([countFilled(600), countFilled(900)]).toEqual([600, 0])
  // Those within 300 pixels of the screen.
  expect([countFilled(600, 0.3), countFilled(900, 0.3)]).toEqual([600, 900])
  // The drawn area ends at 1100 / 0.3, about 3667 units down. Row 33 starts at 3630 and row 34 at
  // 3740, so 34 rows of 30 nodes are filled.
  expect(countFilled(1800, 0.3)).toBe(1020)
})

test('groups and connections are drawn where their boxes reach the screen', () => {
  // Neither end of the crossing connection is on the screen, but the box between them spans it.
  // The other pair lies at a height of 4050, far below the drawn area's end at 980.
  const windows = [node('left', -2000), node('right', 3000), node('below', 3000, 4000), node('lower', 3500, 4000)]
  const connections = [
    createSampleConnection('left', 'right', { id: 'crossing' }),
    createSampleConnection('below', 'lower', { id: 'outside' }),
    createSampleConnection('left', 'gone', { id: 'loose' }),
  ]
  const groups = [createSampleGroup('far', [], { x: 5000 }), createSampleGroup('pinned', [], { x: 5000 })]
  expect(plan({ windows, connections, groups, pinnedGroupIds: ['pinned'] })).toMatchObject({
    connections: ['crossing'],
    groups: ['pinned'],
  })
  // A connection with a missing end has no box and is drawn only while it is selected.
  expect(plan({ windows, connections, selectedConnectionId: 'loose' }).connections).toEqual(['crossing', 'loose'])
})

test('screen areas are converted to world units', () => {
  // The left edge is (-100 - 180) / 0.5 = -560, and the right one (1000 - 100 + 180) / 0.5 = 2160.
  expect(getVisibleWorldBounds({ x: 100, y: 50, zoom: 0.5 }, SCREEN, 180)).toEqual({ left: -560, top: -460, right: 2160, bottom: 1860 })
  // A zoom of 0 is raised to 0.01, so the width becomes 1000 / 0.01 instead of infinity.
  expect(getVisibleWorldBounds({ x: 0, y: 0, zoom: 0 }, SCREEN, 0)).toMatchObject({ right: 100_000, bottom: 80_000 })
  expect(getViewportWorldCenter({ x: 0, y: 0, zoom: 0.2 }, SCREEN)).toEqual({ x: 2500, y: 2000 })
  // The line runs from x 100 to 300 and gets 520 units on either side. Its height stays that of
  // the two middles, 50 and 250.
  expect(getConnectionBounds(node('a', 0), node('b', 300, 200))).toEqual({ left: -420, top: 50, right: 820, bottom: 250 })
})
