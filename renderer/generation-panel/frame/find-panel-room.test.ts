import { expect, test } from 'vitest'
import { findPanelRoom, fitPanelRoom } from './find-panel-room'

const room = { x: 76, y: 64, width: 1352, height: 764 }
const panel = { width: 680, height: 300 }
/** Three rows of clips at the top of the window. */
const clips = Array.from({ length: 12 }, (_, index) => ({
  x: 400 + (index % 4) * 150,
  y: 90 + Math.floor(index / 4) * 90,
  width: 130,
  height: 72,
}))
const [node, ...others] = clips as [(typeof clips)[0], ...typeof clips]
const surroundings = { room, node, others, covers: [] }
const overlaps = ({ x, y }: { x: number; y: number }) =>
  clips.filter((clip) => clip.x < x + panel.width && clip.x + clip.width > x && clip.y < y + panel.height && clip.y + clip.height > y)

test('a panel opens over none of the clips where the window has room beside them', () => {
  const place = findPanelRoom(panel, surroundings)
  expect(overlaps(place)).toEqual([])
  expect(place.y + panel.height).toBeLessThanOrEqual(room.y + room.height)
})

test('not even by a few pixels, wherever the clips stand', () => {
  for (let down = 0; down < 24; down += 1) {
    const moved = clips.map((clip) => ({ ...clip, y: clip.y + down }))
    const [first, ...rest] = moved as [(typeof clips)[0], ...typeof clips]
    for (const now of [undefined, { x: 250, y: 330 }]) {
      const { y } = findPanelRoom(panel, { room, node: first, others: rest, covers: [] }, now)
      expect(y).toBeGreaterThanOrEqual(moved.at(-1)!.y + 72)
    }
  }
})

test('it goes up to the edge of the room where only that is high enough', () => {
  const rows = [340, 560].flatMap((y) => [346, 603, 860].map((x) => ({ x, y, width: 240, height: 200 })))
  const [own, ...rest] = rows as [(typeof rows)[0], ...typeof rows]
  expect(findPanelRoom({ width: 680, height: 276 }, { room, node: own, others: rest, covers: [] }).y).toBe(room.y)
})

test('it keeps its place while that covers nothing, and makes way for what comes below it', () => {
  const now = { x: 250, y: 400 }
  expect(findPanelRoom(panel, surroundings, now)).toEqual(now)
  expect(findPanelRoom(panel, { ...surroundings, others: [...others, { x: 500, y: 420, width: 400, height: 200 }] }, now)).not.toEqual(now)
})

test('it makes way for the corner of its own node', () => {
  const [own, ...rest] = clips.slice(-1).concat(clips.slice(0, -1)) as [(typeof clips)[0], ...typeof clips]
  const now = { x: own.x + own.width - 20, y: own.y + own.height - 20 }
  expect(overlaps(findPanelRoom(panel, { room, node: own, others: rest, covers: [] }, now))).toEqual([])
})

test('it comes to a node that is selected far from it', () => {
  const far = { x: 1250, y: 600, width: 130, height: 72 }
  const { x, y } = findPanelRoom(panel, { room, node: far, others: clips, covers: [] }, { x: 76, y: 380 })
  expect(x + panel.width).toBeGreaterThan(far.x - 100)
  expect(y + panel.height).toBeGreaterThan(far.y - 100)
})

test('on a full canvas it covers others rather than its own node', () => {
  const place = findPanelRoom(panel, { ...surroundings, others: [...others, room] })
  expect(overlaps(place)).not.toContain(node)
})

test('it is made lower where its node would lose its player or the way to stop its run, and only there', () => {
  const rows = Array.from({ length: 7 }, (_, index) => ({
    x: 346 + (index % 3) * 257,
    y: 263 + Math.floor(index / 3) * 151,
    width: 220,
    height: 124,
  }))
  const tall = { width: 680, height: 310 }
  for (const selected of rows.slice(3)) {
    const box = fitPanelRoom(tall, 266, { room, node: selected, others: rows.filter((other) => other !== selected), covers: [] })
    expect(box.height).toBe(266)
    expect(box.y).toBeGreaterThanOrEqual(selected === rows[6] ? 0 : selected.y + selected.height)
  }
  expect(fitPanelRoom(tall, 266, surroundings).height).toBe(310)
})

test('it is made as low as it may be only where it would cover its own node', () => {
  const low = { x: 76, y: 64, width: 1192, height: 584 }
  const middle = { x: 585, y: 293, width: 239, height: 134 }
  const fit = (own: typeof middle, others: (typeof middle)[]) =>
    fitPanelRoom({ width: 680, height: 310 }, 266, { room: low, node: own, others, covers: [] }, undefined, 212)
  const box = fit(middle, [])
  expect([box.height, box.y >= middle.y + middle.height || box.y + box.height <= middle.y]).toEqual([212, true])
  expect(fit({ ...middle, y: 64 }, [{ ...low, y: 500 }]).height).toBe(266)
})
