import { expect, test } from 'vitest'
import { stripStyleMentionText } from './style-mentions'

const mentions = [
  { id: 'ink', label: 'Ink (wet)', kind: 'style' },
  { id: 'noir', label: 'Noir', source: 'world_style' },
  { id: 'amber-style', label: 'Amber', kind: 'style' },
  { id: 'amber', label: 'Amber', kind: 'character' },
]

test.each([
  ['closes the gap, in that line only', 'a @noir  b\r\nc  d', undefined, 'a b\r\nc  d'],
  ['keeps the chosen style', '＠Ink (wet) rain @Noir.', 'noir', 'rain @Noir.'],
  ['leaves a longer word', '@Noirish', undefined, '@Noirish'],
  ['leaves a name that a character shares', '@Amber waits', undefined, '@Amber waits'],
])('%s', (_name, text, keepId, expected) => {
  expect(stripStyleMentionText(text, mentions, keepId)).toBe(expected)
})
