import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'

/** Objects and lists within each other. */
const MAX_DEPTH = 4
/** The sum of those of all tools counts, and nobody tells the limit. */
const BOUNDS = ['minItems', 'maxItems', 'minLength', 'maxLength', 'pattern']
const CHOICES = ['anyOf', 'oneOf', 'allOf']
/** What the studio reads from the file or the node, or another field tells as well. */
const KNOWN_FIELDS: Record<string, readonly string[] | undefined> = {
  update_shot: ['camera', 'emotion', 'status'],
  update_character: ['status'],
  submit_video_generation: ['referenceImages', 'worldId'],
  submit_video_generation_batch: ['referenceImages', 'worldId'],
  update_composition: ['label', 'durationSeconds'],
  activate_canvas_media_version: ['versionId', 'expectedRevision'],
  // The assistant's own calls last as long as the film takes.
  export_composition: ['waitSeconds'],
}
/** In orders: other names of the same, and what the studio knows itself or the user has chosen. */
const RARE_FIELDS = new Set([
  'mentionText',
  ...['cloudModelId', 'model', 'generationSource', 'promptContext'],
  ...['generationMode', 'styleProfileId', 'voiceMode'],
  ...['label', 'sourceKind', 'sourceWindowId', 'sourceConnectionId'],
])
/** An example tells as much as a schema of four times its length. */
const CONTRACT = {
  type: 'object',
  description:
    'Parts of references/shot-contract.md; the others stay. Without a line: {"audio":{"speech":false}}. To join shots: {"transition":{"outgoing":{"type":"match_cut","anchorId":"ring"}}}.',
}

/** Outside, an agent has to find the guide first, gives up calls that take long, and isn't told of orders by its instructions. */
const DESCRIBED_INSIDE: Record<string, string | undefined> = {
  submit_image_generation: 'Make one image. With targetAsset and worldId it becomes the picture of a World asset.',
  submit_image_generation_batch: 'Make 2 to 50 images. If one is refused nothing is ordered.',
  submit_video_generation: "Make one video. Pass shotId so that it lands on the shot's node and in the film.",
  submit_video_generation_batch: 'Make 2 to 50 videos, each with its shotId; no sequential shots. If one is refused nothing is ordered.',
  read_production_guide: 'Read a further document of the production guide, such as a module, by its path.',
  export_composition:
    'Render the film of a composition node to an MP4, once every shot has its clip. The user saves it with Download above its node; destinationPath writes it there as well, never over another file. outdatedShotIndexes are shots that were changed after their clip was made. Costs nothing.',
}

export const describeInside = (tool: string, description?: string) => DESCRIBED_INSIDE[tool] ?? description

/** What changes a film is described at nearly every step. Calls are checked by the full schema, and may have all of its fields. */
export function describeBriefly(tool: string, schema: JsonRecord): JsonRecord {
  const isOrder = /generation|generate_/.test(tool)
  const inside = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(inside)
    return isRecord(value) ? describe(value) : value
  }
  const isFormal = ([key, value]: [string, unknown]) => key === '$schema' || value === Number.MAX_SAFE_INTEGER
  const describe = (record: JsonRecord): JsonRecord => {
    const entries = Object.entries(record).filter((entry) => !isFormal(entry))
    return Object.fromEntries(entries.map(([key, value]) => [key, key === 'properties' ? fields(toRecord(value)) : inside(value)]))
  }
  const fields = (properties: JsonRecord) =>
    Object.fromEntries(
      Object.entries(properties)
        .filter(([name]) => !(isOrder && RARE_FIELDS.has(name)) && !KNOWN_FIELDS[tool]?.includes(name))
        .map(([name, field]) => [name, name === 'generationContract' ? CONTRACT : inside(field)]),
    )
  return describe(schema)
}

/**
 * Gemini refuses a whole request when the schemas of its tools are too deep or have too many bounds, and leaves an object empty whose
 * fields it isn't told. So bounds are told in words, and such parts are written as JSON text. The studio checks every call against the
 * full schema.
 */
export function simplifyToolSchema(schema: JsonRecord, depth = 1): JsonRecord {
  const isNested = schema.type === 'object' || schema.type === 'array'
  if (schema.type === 'object' && !schema.properties) {
    return { type: 'string', description: ['JSON text of an object.', schema.description].filter(Boolean).join(' ') }
  }
  if (isNested && depth > MAX_DEPTH) {
    return {
      type: 'string',
      description: [schema.description, `JSON text that matches ${JSON.stringify(schema)}`].filter(Boolean).join(' '),
    }
  }
  const bounds = BOUNDS.filter((name) => schema[name] !== undefined).map((name) => `${name}: ${String(schema[name])}`)
  const description = [schema.description, ...bounds].filter(Boolean).join('; ')
  const within = (value: unknown, level: number) => (isRecord(value) ? simplifyToolSchema(value, level) : value)
  const simpler: JsonRecord = {}
  for (const [name, value] of Object.entries(schema)) {
    if (BOUNDS.includes(name)) continue
    if (name === 'properties')
      simpler[name] = Object.fromEntries(Object.entries(toRecord(value)).map(([key, member]) => [key, within(member, depth + 1)]))
    else if (name === 'items') simpler[name] = within(value, depth + 1)
    else simpler[name] = CHOICES.includes(name) && Array.isArray(value) ? value.map((choice) => within(choice, depth)) : value
  }
  return description ? { ...simpler, description } : simpler
}

/** Arguments with an object or a list in place of each JSON text that stands for one. Some models write them so unasked. */
export function readJsonTexts(value: unknown, schema: unknown): unknown {
  const { type, properties, items } = structureOf(schema)
  if (typeof value === 'string' && (type === 'object' || type === 'array')) {
    try {
      return readJsonTexts(JSON.parse(value), schema)
    } catch {
      return value
    }
  }
  if (Array.isArray(value)) return value.map((item) => readJsonTexts(item, items))
  if (!isRecord(value) || !properties) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, readJsonTexts(member, toRecord(properties)[name])]))
}

function structureOf(schema: unknown): JsonRecord {
  const record = toRecord(schema)
  const choices = CHOICES.flatMap((name) => toList(record[name])).map(toRecord)
  return choices.find(({ type }) => type === 'object' || type === 'array') ?? record
}
