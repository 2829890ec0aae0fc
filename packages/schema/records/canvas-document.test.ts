/*
 * Fixes which differences between two canvas documents count as a change of content: the windows
 * and other keys do, while the view and the time of saving don't.
 */
import { expect, test } from 'vitest'
import { hasCanvasProjectContentChanged } from './canvas-document'

const stored = { windows: [{ id: 'a', x: 0 }], viewport: { zoom: 1 }, mode: 'edit', updatedAt: '2026' }

/**
 * A key holding undefined equals a missing key, but one holding null is content. The reordered
 * document also lacks viewport and updatedAt, so leaving those out is no change either. In the
 * last case both values are empty, and only their kind tells them apart.
 */
const cases = [
  { name: 'a first document', previous: null, next: stored, changed: true },
  { name: 'another view', previous: stored, next: { ...stored, viewport: { zoom: 2 }, mode: 'pan', updatedAt: '2027' }, changed: false },
  { name: 'a key without a value', previous: stored, next: { ...stored, notes: undefined }, changed: false },
  { name: 'keys in another order', previous: stored, next: { mode: 'edit', windows: [{ x: 0, id: 'a' }] }, changed: false },
  { name: 'a moved window', previous: stored, next: { ...stored, windows: [{ id: 'a', x: 1 }] }, changed: true },
  { name: 'one more window', previous: stored, next: { ...stored, windows: [{ id: 'a', x: 0 }, {}] }, changed: true },
  { name: 'a new key', previous: stored, next: { ...stored, notes: null }, changed: true },
  { name: 'an object in place of a list', previous: { windows: [] }, next: { windows: {} }, changed: true },
]
test.each(cases)('$name: changed is $changed', ({ previous, next, changed }) => {
  expect(hasCanvasProjectContentChanged(previous, next)).toBe(changed)
})
