import { expect, test } from 'vitest'
import { TEXT_FAMILIES } from './all-texts'
import { mergeTexts } from './foundation/texts/messages'

const text = { zh: '雨', en: 'Rain', ja: '雨' }

test('no two families of texts claim one key', () => {
  expect(mergeTexts(TEXT_FAMILIES).clashes).toEqual([])
})

test('families share groups, but neither a text nor a name that is text and group', () => {
  const { texts, clashes } = mergeTexts([{ sky: { rain: text, snow: text } }, { sky: { sun: text, rain: text, snow: { deep: text } } }])
  expect(texts).toEqual({ sky: { rain: text, snow: text, sun: text } })
  expect(clashes).toEqual(['sky.rain', 'sky.snow'])
})
