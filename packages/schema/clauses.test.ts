import { expect, test } from 'vitest'
import { splitClauses } from './clauses'

test.each([
  ['Ines carries the towels, Mrs. Pike wears the keys at her belt.', ['Ines carries the towels', 'Mrs. Pike wears the keys at her belt']],
  ['Dr. J. F. Watson waits 1.5 m from St. Mary. He coughs.', ['Dr. J. F. Watson waits 1.5 m from St. Mary', 'He coughs']],
  ['A shelf of 1,900 books, from 1900,', ['A shelf of 1,900 books', 'from 1900']],
  ['The pest. The first. Nothing', ['The pest', 'The first', 'Nothing']],
  ['钥匙在左手，灯在桌上；门关着。', ['钥匙在左手', '灯在桌上', '门关着']],
  ['鍵は右手、ランプは机の上。', ['鍵は右手、ランプは机の上']],
  ['...', []],
])('“%s” says what it does', (text, clauses) => {
  expect(splitClauses(text)).toEqual(clauses)
})
