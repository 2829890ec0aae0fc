/*
 * Checks that changes found between two canvas documents rebuild the later one exactly, stay
 * small, and are refused by a document they weren't made for. Random edits cover the round trip of
 * both the full and the short form, and fixed cases cover size, field order and the reuse of
 * unchanged objects.
 */
import { expect, test } from 'vitest'
import { applyCanvasChanges, findCanvasChanges, findShortCanvasChanges } from './canvas-changes'
import { asNode } from './node-data'
import { createSampleDocument, createSampleProduction, createSampleWindow } from './sample-canvas'
import { SampleEditor } from './sample-edits'

test('the changes between any two versions make one into the other', () => {
  for (let seed = 1; seed <= 100; seed += 1) {
    const editor = new SampleEditor('anna', seed)
    let before = createSampleDocument([createSampleWindow({ id: 'lamp' })])
    for (let step = 0; step < 10; step += 1) {
      let after = before
      // Makes one to four edits per step: one at step 0, four at step 3, then one again.
      for (let edit = 0; edit <= step % 4; edit += 1) after = editor.edit(after).document
      // Reversing the nodes at every third step makes changes carry an order, too.
      if (step % 3 === 0) after = { ...after, windows: after.windows.toReversed() }
      for (const find of [findCanvasChanges, findShortCanvasChanges])
        expect(applyCanvasChanges(before, find(before, after)), `seed ${seed}, step ${step}`).toEqual(after)
      before = after
    }
  }
})

test('an edit of one node on a large canvas is a short message, and no change of another canvas', () => {
  const before = createSampleProduction(1000)
  const windows = before.windows.map((window, index) => (index === 1 ? { ...window, title: 'Dusk' } : window))
  const changes = findCanvasChanges(before, { ...before, windows })
  expect(JSON.stringify(changes).length).toBeLessThan(JSON.stringify(windows[1]).length + 1000)
  // The retitled node is unknown to the empty canvas, and the changes carry no new order that
  // would admit it, so they are refused.
  expect(applyCanvasChanges(createSampleDocument([]), changes)).toBeUndefined()
})

test('a changed field travels without the others of its node, which keep their order', () => {
  // The prompt has 3000 characters, so a message shorter than that can't contain it.
  const data = { prompt: 'Rain. '.repeat(500), status: 'queued', error: 'Gone', title: 'Quay' }
  const before = createSampleDocument([createSampleWindow({ id: 'clip', data })])
  const { error: _error, ...others } = data
  const after = createSampleDocument([createSampleWindow({ id: 'clip', data: { ...others, status: 'complete', videoUrl: 'quay.mp4' } })])
  const changes = structuredClone(findShortCanvasChanges(before, after))
  expect(JSON.stringify(changes).length).toBeLessThan(data.prompt.length)
  const applied = applyCanvasChanges(before, changes)
  // Compared as text because `toEqual` ignores the order of keys. The result has to read prompt,
  // status, title, videoUrl.
  expect(JSON.stringify(applied)).toBe(JSON.stringify(after))
  // This clip lacks the fields that the message left out as unchanged, so they can't be filled in.
  expect(applyCanvasChanges(createSampleDocument([createSampleWindow({ id: 'clip', data: {} })]), changes)).toBeUndefined()
})

test('whatever a changed node still says stays the same object, also behind a shot that was taken out', () => {
  const before = createSampleProduction(1, 4)
  const scriptOf = ({ windows }: typeof before) => windows.flatMap((window) => asNode(window, 'script')?.data.script ?? [])[0]!
  const [, second, third, last] = scriptOf(before).shots
  // A deep copy shares no object with `before`, so any identity found below comes from applying
  // the changes.
  const after = structuredClone(before)
  const { shots } = scriptOf(after)
  shots.shift()
  // After the shift, index 1 is the former third shot; the second and the last are unchanged but
  // have moved up by one.
  shots[1]!.visualDescription = 'The lamp goes out.'
  const changed = scriptOf(applyCanvasChanges(before, findCanvasChanges(before, after))!)
  expect(changed).toEqual(scriptOf(after))
  expect(changed.characters).toBe(scriptOf(before).characters)
  expect(changed.shots[0]).toBe(second)
  expect(changed.shots[2]).toBe(last)
  expect(changed.shots[1]).not.toBe(third)
})
