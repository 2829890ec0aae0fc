import { expect, test } from 'vitest'
import { describeShotSize, normalizeShotSizeValue, SHOT_SIZE_CANONICAL_VALUES } from './shot-size'

const sizes = [
  { size: ' ', expected: '中景' },
  { size: ' 大特写 ', expected: '大特写' },
  { size: 'EXTREME_WIDE shot', expected: '大远景' },
  { size: 'medium / full', expected: '中全景' },
  { size: '半身景', expected: '中近景' },
  { size: ' medium-close ', expected: 'medium-close' },
]
for (const { size, expected } of sizes) {
  test(`"${size}" is stored as ${expected}`, () => expect(normalizeShotSizeValue(size)).toBe(expected))
}

test('no alias names two sizes, and every English name is an alias of its own', () => {
  const aliases = SHOT_SIZE_CANONICAL_VALUES.flatMap((option) => option.aliases)
  expect(new Set(aliases).size).toBe(42)
  for (const { en, value } of SHOT_SIZE_CANONICAL_VALUES) expect(normalizeShotSizeValue(en)).toBe(value)
})

test('a size is described in the language of the prompt, an unknown one by its own text', () => {
  expect(describeShotSize('knee shot', 'zh')).toBe('中全景（膝盖以上取景，兼顾动作与表情）')
  expect(describeShotSize('中全景', 'en')).toBe('Medium full shot (framed from the knees up, balancing action and expression)')
  expect(describeShotSize(' 鱼眼 ', 'zh')).toBe('鱼眼')
})
