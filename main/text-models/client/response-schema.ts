import type { JsonRecord } from '#schema/record-reading'

/** The shape of an answer, in Gemini's dialect. */
export interface ResponseSchema {
  type: 'OBJECT' | 'ARRAY' | 'STRING' | 'INTEGER' | 'NUMBER' | 'BOOLEAN'
  description?: string
  nullable?: boolean
  enum?: readonly string[]
  items?: ResponseSchema
  properties?: Record<string, ResponseSchema>
  propertyOrdering?: string[]
  required?: string[]
}

export const STRING: ResponseSchema = { type: 'STRING' }
export const INTEGER: ResponseSchema = { type: 'INTEGER' }
export const NUMBER: ResponseSchema = { type: 'NUMBER' }
export const BOOLEAN: ResponseSchema = { type: 'BOOLEAN' }

export const listOf = (items: ResponseSchema): ResponseSchema => ({ type: 'ARRAY', items })
export const oneOf = (values: readonly string[]): ResponseSchema => ({ type: 'STRING', enum: values })
export const nullable = (schema: ResponseSchema): ResponseSchema => ({ ...schema, nullable: true })

/** The model writes the members in this order. All are required but the optional ones. */
export function objectOf(properties: Record<string, ResponseSchema>, optional: readonly string[] = []): ResponseSchema {
  const names = Object.keys(properties)
  return { type: 'OBJECT', properties, propertyOrdering: names, required: names.filter((name) => !optional.includes(name)) }
}

export function membersOf(names: readonly string[], schema: ResponseSchema): Record<string, ResponseSchema> {
  return Object.fromEntries(names.map((name) => [name, schema]))
}

/** Objects and lists within each other. Gemini refuses answers of somewhat more than this, without saying why. */
const MAX_DEPTH = 4

export const isTooDeep = (schema: ResponseSchema): boolean => depthOf(schema) > MAX_DEPTH

function depthOf({ items, properties = {} }: ResponseSchema): number {
  const within = [...(items ? [items] : []), ...Object.values(properties)]
  return within.length === 0 ? 0 : 1 + Math.max(...within.map(depthOf))
}

/** The same shape as JSON Schema, which chat completions take. */
export function toTextJsonSchema({ type, nullable, properties, propertyOrdering = [], items, ...keywords }: ResponseSchema): JsonRecord {
  const members = [...new Set([...propertyOrdering, ...Object.keys(properties ?? {})])].flatMap((name) => {
    const member = properties?.[name]
    return member ? [[name, toTextJsonSchema(member)] as const] : []
  })
  return {
    type: nullable ? [type.toLowerCase(), 'null'] : type.toLowerCase(),
    ...(properties && { properties: Object.fromEntries(members) }),
    ...(items && { items: toTextJsonSchema(items) }),
    ...keywords,
    ...(type === 'OBJECT' && { additionalProperties: false }),
  }
}
