/*
 * Checks that the chunks of encodeDocument, joined together, are byte for byte the text of
 * serializeJson, including for left out fields, empty documents and lists.
 */
import { expect, test } from 'vitest'
import { createSampleProduction } from '#schema/canvas/sample-canvas'
import { serializeJson } from './atomic-files'
import { encodeDocument } from './document-text'

/**
 * The long text has 8 characters of 3 bytes, 50,000 times: 1,200,000 bytes, more than a chunk's
 * 1,048,576.
 */
const documents: [string, object][] = [
  ['a production', createSampleProduction(200)],
  ['a field longer than a chunk', { text: '雨夜，港口的灯。'.repeat(50_000), nodes: [{ text: '"\n\\'.repeat(200_000) }, 1] }],
  ['lists of all kinds', { none: undefined, empty: [], nested: [[[]], [1, [2]], {}, null, undefined, 'a', { b: undefined }], last: -0 }],
  ['nothing', {}],
  ['only what is left out', { none: undefined }],
  ['a list', [1, { two: 2 }]],
]
test.each(documents)('%s has the bytes of its text', (_name, document) => {
  const chunks: Buffer[] = []
  for (const chunk of encodeDocument(document)) chunks.push(Buffer.from(chunk))
  expect(Buffer.concat(chunks).equals(Buffer.from(serializeJson(document)))).toBe(true)
})
