import { expect, test } from 'vitest'
import {
  type AssetMentionReference,
  buildTextMentionSegments,
  createSnapshotFromPlainText,
  resolveAssetMentionSnapshot,
} from './asset-mentions'

const option = (label: string, id = label): AssetMentionReference => ({ id, label, source: 'world_asset' })
const OPTIONS = [
  option('Ann'),
  option('Anna'),
  option('Lin', 'first Lin'),
  option('Lin', 'second Lin'),
  option('ガイ'),
  option(' Zoé '),
  option(' '),
]

test.each([
  { text: '@Anna and @annabel, @Ann', read: '[Anna] and [Anna]bel, [Ann]' },
  { text: '@Lin走了', read: '[first Lin]走了' },
  { text: '@ Ann @! @', read: '@ Ann @! @' },
  { text: 'mail@host @@Ann', read: 'mail<host> @[Ann]' },
  { text: '@abcdefghijklmnopqrs', read: '<abcdefghijklmnop>qrs' },
  { text: '@ｶﾞｲが来た', read: '[ガイ]が来た' },
  { text: '@Zoe\u0301s hat', read: '[ Zoé ]s hat' },
])('$text reads $read', ({ text, read }) => {
  const segments = buildTextMentionSegments(text, OPTIONS)
  const shown = segments.map((each) =>
    each.type === 'mention' ? `[${each.option.id}]` : each.type === 'text' ? each.text : `<${each.token}>`,
  )
  expect(shown.join('')).toBe(read)
  expect(segments.map((each) => each.text).join('')).toBe(text)
})

test('references come once, in the order of the text', () => {
  expect(createSnapshotFromPlainText('@Lin @Ann @lin', OPTIONS).references.map(({ id }) => id)).toEqual(['first Lin', 'Ann'])
})

test('a chip keeps its identity beside a typed mention', () => {
  const { references } = resolveAssetMentionSnapshot({ text: '@Ann @Lin', references: [option('Lin', 'second Lin')] }, OPTIONS)
  expect(references.map(({ id }) => id)).toEqual(['Ann', 'second Lin'])
})
