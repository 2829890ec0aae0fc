/*
 * Pins down where cutText ends a text and which key the readers settle on.
 */
import { expect, test } from 'vitest'
import { cutText, readEnum, readString } from './record-reading'

/**
 * The emoji takes two UTF-16 units, at indexes 2 and 3 of "ab🎬cd". A cut at 3 would split it and
 * falls back to 2; a cut at 4 takes it whole.
 */
const cuts = [
  { name: 'keeps a text that fits', text: ' 雨夜 ', max: 2, expected: '雨夜' },
  { name: 'leaves no blank at the cut, so that a second cut changes nothing', text: 'ab cd', max: 3, expected: 'ab' },
  { name: 'drops a character that would be cut in half', text: 'ab🎬cd', max: 3, expected: 'ab' },
  { name: 'keeps a character that ends at the cut', text: 'ab🎬cd', max: 4, expected: 'ab🎬' },
]
for (const { name, text, max, expected } of cuts) {
  test(`cutText ${name}`, () => expect(cutText(text, max)).toBe(expected))
}

test('the first non-blank text decides, whatever stands under later keys', () => {
  expect(readString({ a: ' ', b: 4, c: ' x ' }, 'a', 'b', 'c')).toBe('x')
  expect(readEnum({ a: 'other', b: 'x' }, ['x'], 'a', 'b')).toBeUndefined()
  expect(readEnum({ a: ' ', b: ' x ' }, ['x'], 'a', 'b')).toBe('x')
})
