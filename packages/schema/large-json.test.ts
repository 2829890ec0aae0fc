import { expect, test } from 'vitest'
import { createSampleProduction } from './canvas/sample-canvas'
import { encodeJson, parseJson } from './large-json'

function finish<Result>(steps: Generator<void, Result>): Result {
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
  }
}

const values: [string, unknown][] = [
  ['a production', createSampleProduction(200)],
  ['a production in a record', { kind: 'project', snapshot: { id: 'p', document: createSampleProduction(200) }, deletedAt: '2026' }],
  ['a field longer than a chunk', { text: '雨夜，港口的灯。'.repeat(50_000), nodes: [{ text: '"\n\\'.repeat(200_000) }, 1] }],
  ['long entries between short ones', { all: [1, { nodes: [{ text: 'x"]'.repeat(550_000) }, 2] }, 3] }],
  ['one long entry', { all: [{ nodes: ['x,'.repeat(1_100_000), { one: [1] }], none: [undefined] }] }],
  ['lists of all kinds', { none: undefined, empty: [], nested: [[[]], [1, [2]], {}, null, undefined, 'a', { b: undefined }], last: -0 }],
  ['brackets in long texts', Array.from('[]{},"\\', (sign) => ({ [sign]: `${sign}\\${sign}`.repeat(60_000) }))],
  ['nothing', {}],
  ['only what is left out', { none: undefined }],
  ['a list', [1, { two: 2 }]],
  ['null', null],
]
test.each(values)('%s is written and read as one text would be', (_name, value) => {
  for (const indentation of [0, 2]) {
    const text = JSON.stringify(value, null, indentation)
    const bytes = Buffer.concat([...encodeJson(value, indentation)])
    expect(bytes.equals(Buffer.from(text))).toBe(true)
    expect(finish(parseJson(bytes))).toStrictEqual(JSON.parse(text))
    // Some editors put a mark in front.
    expect(finish(parseJson(Buffer.from(`\uFEFF${text}`)))).toStrictEqual(JSON.parse(text))
  }
})

const long = JSON.stringify('x'.repeat(1_100_000))
const longer = `{"a":["${'x'.repeat(2_100_000)}"]}`
test.each([
  `[,${longer}]`,
  `[${longer},]`,
  `[1 ${longer}]`,
  `[${longer}`,
  `[${long},]`,
  `[,${long},1]`,
  `[${long},1,,2]`,
  `{"a":[${long},1}`,
  `{"a":[${long},1`,
  `{"a":[${long}],}`,
  `${long}]`,
  `{"a":${long}`,
])('what is no JSON is told, also where it is long', (text) => {
  expect(() => JSON.parse(text)).toThrow(SyntaxError)
  expect(() => finish(parseJson(Buffer.from(text)))).toThrow(SyntaxError)
})
