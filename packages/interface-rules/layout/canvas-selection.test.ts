import { expect, test } from 'vitest'
import { createSampleGroup, createSampleWindow } from '#schema/canvas/sample-canvas'
import { getArrangedPositions, getSquareGridLayoutSize } from '#schema/canvas/layout/arrange-boxes'
import { getBoundsForWindowSelection, getMarqueeSelectionWindowIds } from './canvas-selection'

const box = (width: number, height: number) => ({ width, height })

test('a grid takes the room that it reports, and gives every item a cell of the largest size', () => {
  const items = [box(100, 50), box(200, 80), box(40, 40), box(60, 120), box(10, 10)]
  const positions = getArrangedPositions({ items, mode: 'grid', origin: { x: 10, y: 20 }, columnGap: 5, rowGap: 7 })
  expect(positions).toEqual([
    { x: 10, y: 20 },
    { x: 215, y: 20 },
    { x: 420, y: 20 },
    { x: 10, y: 147 },
    { x: 215, y: 147 },
  ])
  expect(getSquareGridLayoutSize(items, 5, 7)).toEqual({ width: 610, height: 247 })
  expect(getSquareGridLayoutSize([], 5, 7)).toEqual({ width: 0, height: 0 })
})

test('items in a row and in a column follow each other by their own sizes', () => {
  const arrange = (mode: 'horizontal' | 'vertical') =>
    getArrangedPositions({ items: [box(100, 50), box(200, 80)], mode, origin: { x: 0, y: 0 }, columnGap: 20, rowGap: 30 })
  expect(arrange('horizontal')[1]).toEqual({ x: 120, y: 0 })
  expect(arrange('vertical')[1]).toEqual({ x: 0, y: 80 })
})

test('a marquee takes whole groups by their frames, and grouped nodes only with their group', () => {
  const near = createSampleWindow({ id: 'near' })
  const far = createSampleWindow({ id: 'far', x: 2000 })
  const loose = createSampleWindow({ id: 'loose', y: 600 })
  const group = createSampleGroup('pair', [near, far])
  const select = (x: number, y: number) => getMarqueeSelectionWindowIds([group], [loose, near, far], { x, y, width: 20, height: 20 })
  expect(select(1000, 100)).toEqual(['near', 'far'])
  expect(select(1000, 600)).toEqual([])
  expect(getMarqueeSelectionWindowIds([group], [loose, near, far], { x: -500, y: -500, width: 5000, height: 5000 })).toEqual([
    'near',
    'far',
    'loose',
  ])
  // The group has lost its frame around a member.
  expect(getMarqueeSelectionWindowIds([{ ...group, width: 400 }], [near, far], { x: 2100, y: 0, width: 20, height: 20 })).toEqual([])
})

test('the bounds of a selection hold the frame of a group that is selected whole, and only the nodes of another', () => {
  const windows = ['a', 'b', 'c'].map((id, index) => createSampleWindow({ id, x: index * 400 }))
  const group = { ...createSampleGroup('pair', windows.slice(0, 2)), y: -300, height: 900 }
  expect(getBoundsForWindowSelection([group], windows, ['a', 'b', 'c'])).toEqual({ x: -36, y: -300, width: 1156, height: 900 })
  expect(getBoundsForWindowSelection([group], windows, ['b', 'c'], 10)).toEqual({ x: 390, y: -10, width: 740, height: 340 })
  expect(getBoundsForWindowSelection([group], windows, [])).toBeUndefined()
})
