import { isRecord, toRecord } from '#schema/record-reading'
import { Refusal } from '../loopback-service'

/** Users have met limits somewhat above these. They move without notice, so the studio keeps well below. */
const MAX_DEPTH = 4
const MAX_LIST_BOUNDS = 900

/** Throws what Gemini refuses of the schemas for answers and tools, taken together. */
export function checkGeminiSchemas(schemas: readonly unknown[]): void {
  if (Math.max(0, ...schemas.map(depthOf)) > MAX_DEPTH)
    throw new Refusal(400, 'A schema in GenerationConfig in the request exceeds the maximum allowed nesting depth.')
  if (schemas.reduce<number>((sum, schema) => sum + boundsOf(schema), 0) > MAX_LIST_BOUNDS)
    throw new Refusal(400, 'Request contains an invalid argument.')
}

function depthOf(schema: unknown): number {
  const { type, properties, items } = toRecord(schema)
  const within = [...Object.values(toRecord(properties)), ...(items === undefined ? [] : [items]), ...choicesOf(schema)]
  return Number(/^(?:object|array)$/iu.test(String(type))) + Math.max(0, ...within.map(depthOf))
}

function choicesOf(schema: unknown): unknown[] {
  const { anyOf, oneOf, allOf } = toRecord(schema)
  return [anyOf, oneOf, allOf].flatMap((choices) => (Array.isArray(choices) ? choices : []))
}

function boundsOf(value: unknown): number {
  if (Array.isArray(value)) return value.reduce<number>((sum, item) => sum + boundsOf(item), 0)
  if (!isRecord(value)) return 0
  return Object.entries(value).reduce(
    (sum, [name, member]) => sum + (name === 'maxItems' && typeof member === 'number' ? member : boundsOf(member)),
    0,
  )
}
