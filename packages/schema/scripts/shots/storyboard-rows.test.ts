import { expect, test } from 'vitest'
import { listRowIds } from '../../production/shots/editorial-shots'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { mergeScriptShotsById } from './shot-merging'
import { renumberRows } from './storyboard-rows'

const MOST_SECONDS = 15

/** Rows of four seconds each, in clips of so many. */
function createClips(...sizes: number[]) {
  let script = createSampleScript(
    sizes.flatMap((size) => Array(size).fill(4)).map((durationSeconds, at) => createSampleShot({ index: at + 1, durationSeconds })),
  )
  let last = 0
  for (const size of sizes) {
    const ids = Array.from({ length: size }, (_, at) => `shot-${last + at + 1}`)
    script = { ...script, ...mergeScriptShotsById(script.shots, ids) }
    last += size
  }
  return script
}

function renumber(numbers: Record<number, number>, ...sizes: number[]) {
  let created = 0
  const asked = Object.entries(numbers).map(([row, number]): [string, number] => [`shot-${row}`, number])
  const { shots } = renumberRows(createClips(...sizes), new Map(asked), MOST_SECONDS, () => `new-${++created}`)
  return { ids: shots.map(({ id }) => id), clips: shots.map((shot) => listRowIds(shot).map((id) => Number(id.slice('shot-'.length)))) }
}

test.each([[[3, 2, 1]], [[3, 3]], [[3, 1, 1, 1]]])(
  'rows of one clip get the numbers that they are given together, in clips of %j',
  (sizes) => {
    const places = [undefined, 1, 2, 3, 4, 5, 6]
    for (const first of places)
      for (const second of places)
        for (const third of places) {
          const numbers = Object.entries({ 1: first, 2: second, 3: third }).flatMap(([row, number]) =>
            number ? [[Number(row), number] as const] : [],
          )
          if (new Set(numbers.map(([, number]) => number)).size < numbers.length) continue
          const { ids, clips } = renumber(Object.fromEntries(numbers), ...sizes)
          const rows = clips.flat()
          const told = JSON.stringify({ numbers, clips })
          expect(
            numbers.map(([row]) => rows.indexOf(row) + 1),
            told,
          ).toEqual(numbers.map(([, number]) => number))
          const others = rows.filter((row) => numbers.every(([moved]) => moved !== row))
          expect(others, told).toEqual(others.toSorted((one, other) => one - other))
          expect([rows.length, new Set(rows).size, new Set(ids).size], told).toEqual([6, 6, clips.length])
          expect(Math.max(...clips.map(({ length }) => length)), told).toBeLessThanOrEqual(3)
        }
  },
)

test.each([
  ['a clip that goes elsewhere whole stays itself', { 1: 3, 2: 4 }, [2, 2, 1], [[3, 4], [1, 2], [5]], ['shot-3', 'shot-1', 'shot-5']],
  ['also between two cuts of another', { 1: 2, 2: 3 }, [2, 2, 1], [[3], [1, 2], [4], [5]], ['shot-3', 'shot-1', 'shot-4', 'shot-5']],
  ['unless that has room for it', { 1: 2 }, [1, 2, 1], [[2, 1, 3], [4]], ['shot-2', 'shot-4']],
  ['rows that leave their clip together share one', { 1: 4, 2: 5 }, [3, 2], [[3], [4, 5], [1, 2]], ['shot-1', 'shot-4', 'new-1']],
] as const)('%s', (_name, numbers, sizes, clips, ids) => {
  expect(renumber(numbers, ...sizes)).toEqual({ clips, ids })
})
