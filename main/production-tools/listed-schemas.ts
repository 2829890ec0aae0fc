import type { z } from 'zod'
import { fingerprint } from '../db'
import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'

/** What fills a model's memory and tells it nothing: of a limit it hears in the error of the one call in thousands that breaks it. */
const UNTOLD = new Set(['$schema', 'additionalProperties', 'minLength', 'maxLength', 'maxItems', 'pattern', 'format', 'propertyNames'])
const LIMITS = new Set(['minimum', 'exclusiveMinimum', 'maximum', 'minItems'])
const isObvious = (limit: number) => limit === 0 || limit === 1 || Math.abs(limit) >= Number.MAX_SAFE_INTEGER

const ABOVE = 'As above'
const ELSEWHERE = 'As in '
const MANY_CHOICES = 5

/** Shorter ones cost less than the words that point to them. */
const WORTH_POINTING = 110

/** A tool's input as a model reads it. Calls are checked by the schema itself. */
export function toListedSchema(input: z.ZodType): JsonRecord {
  const { jsonSchema } = input['~standard'] as { jsonSchema?: { input(options: { target: string }): JsonRecord } }
  return toRecord(withoutLimits(jsonSchema?.input({ target: 'draft-2020-12' })))
}

function withoutLimits(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(withoutLimits)
  if (!isRecord(schema)) return schema
  const says = ([key, value]: [string, unknown]) => !UNTOLD.has(key) && !(LIMITS.has(key) && isObvious(Number(value)))
  const { properties, ...rest } = schema
  const told = joinTypes(
    Object.fromEntries(
      Object.entries(rest)
        .filter(says)
        .map(([key, value]) => [key, withoutLimits(value)]),
    ),
  )
  return isRecord(properties) ? { ...told, properties: mapValues(properties, withoutLimits) } : told
}

/** A choice between plain types is a list of them. */
function joinTypes({ anyOf: choices, ...schema }: JsonRecord): JsonRecord {
  const types = Array.isArray(choices)
    ? choices.map((choice: JsonRecord) => (Object.keys(choice).join() === 'type' ? choice.type : undefined))
    : []
  if (types.length > 0 && types.every((type) => typeof type === 'string')) return { ...schema, type: types }
  return choices === undefined ? schema : { ...schema, anyOf: choices }
}

/**
 * The same schemas for a reader who has all of them at hand: a record that several tools take is spelled out once, and a field that
 * means the same everywhere is explained once. What orders a single picture or video comes first, since most others follow it, and
 * then the other orders: in them a misunderstood field costs money.
 */
export function shortenRepeats(schemas: ReadonlyMap<string, JsonRecord>): Map<string, JsonRecord> {
  const spelledOut = new Map<string, string>()
  const explained = new Set<string>()

  function shorten(schema: unknown, tool: string): unknown {
    if (Array.isArray(schema)) return schema.map((item) => shorten(item, tool))
    if (!isRecord(schema)) return schema
    if (isRecord(schema.properties) && JSON.stringify(schema).length > WORTH_POINTING) {
      const key = structureOf(schema)
      const first = spelledOut.get(key)
      if (first) return { type: schema.type, description: first === tool ? ABOVE : `${ELSEWHERE}${first}` }
      spelledOut.set(key, tool)
    }
    return shortenInside(schema, tool)
  }

  function shortenInside(schema: JsonRecord, tool: string): JsonRecord {
    const { properties, ...rest } = schema
    const inside = mapValues(rest, (value) => shorten(value, tool))
    if (!isRecord(properties)) return inside
    const fields = Object.entries(properties).map(([name, field]) => {
      const key = fingerprint([name, field])
      const isKnown = explained.has(key)
      explained.add(key)
      const short = toRecord(shorten(field, tool))
      return [name, isKnown ? withoutExplanation(short) : short]
    })
    return { ...inside, properties: Object.fromEntries(fields) }
  }

  const order = [...schemas.keys()].sort((one, other) => importance(other) - importance(one))
  const shortened = new Map(
    order.map((tool) => {
      const schema = schemas.get(tool)!
      if (!spelledOut.has(structureOf(schema))) spelledOut.set(structureOf(schema), tool)
      return [tool, shortenInside(schema, tool)]
    }),
  )
  return new Map([...schemas.keys()].map((tool) => [tool, shortened.get(tool)!]))
}

function withoutExplanation({ description, enum: choices, ...field }: JsonRecord): JsonRecord {
  const points = description === ABOVE || String(description).startsWith(ELSEWHERE)
  const isShort = Array.isArray(choices) && choices.length <= MANY_CHOICES
  return { ...field, ...(isShort && { enum: choices }), ...(points && { description }) }
}

const importance = (tool: string) => Number(tool.startsWith('submit_')) + Number(/^submit_\w+_generation$/.test(tool))

/** The same for all that takes the same fields. A submission's own id is no part of what it asks for. */
function structureOf(schema: JsonRecord): string {
  const plain = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(plain)
    if (!isRecord(value)) return value
    const { description: _text, required: _needed, properties, ...rest } = value
    if (!isRecord(properties)) return mapValues(rest, plain)
    const { operationId: _id, ...fields } = properties
    return { ...mapValues(rest, plain), properties: mapValues(fields, plain) }
  }
  return fingerprint(plain(schema))
}

const mapValues = <Value>(record: JsonRecord, map: (value: unknown) => Value): Record<string, Value> =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value)]))
