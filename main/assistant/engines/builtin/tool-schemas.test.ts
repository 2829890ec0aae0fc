/*
 * Checks one round trip: a tool schema is flattened by `simplifyToolSchema`, and arguments written
 * to the flattened form are read back by `readJsonTexts` against the full schema.
 */
import { expect, test } from 'vitest'
import type { JsonRecord } from '#schema/record-reading'
import { readJsonTexts, simplifyToolSchema } from './tool-schemas'

const list = (items: JsonRecord) => ({ type: 'array', maxItems: 8, items })
const object = (properties: JsonRecord) => ({ type: 'object', properties })
/**
 * The root is at depth 1, clips at 2, its items at 3, shots at 4 and the object of one shot at 5,
 * past the limit of 4.
 */
const batch = object({ clips: list(object({ shots: list(object({ prompt: { type: 'string' } })) })) })

test('what Gemini finds too deep is written as JSON text, and arrives as the tool expects it', () => {
  const simple = simplifyToolSchema(batch)
  expect(simple).toMatchObject({
    properties: { clips: { description: 'maxItems: 8', items: { properties: { shots: { items: { type: 'string' } } } } } },
  })
  expect(JSON.stringify(simple)).not.toContain('"maxItems"')
  // The prompt looks like JSON itself, but its schema says string, so it has to come back
  // unparsed.
  const shots = [{ prompt: '{"a": 1}' }]
  expect(readJsonTexts({ clips: [{ shots: shots.map((shot) => JSON.stringify(shot)) }] }, batch)).toEqual({ clips: [{ shots }] })
})
