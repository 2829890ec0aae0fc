/*
 * Asks the text model which column of an imported storyboard belongs to which fixed field, then
 * filters the answer before handing it on. The request carries each column's index, label and
 * samples, and the answer refers to columns by that index alone. readSpreadsheetColumnMapping
 * therefore checks every proposed index against the columns of the same request, and its result is
 * joined with the model's receipt and a time.
 */
import type { SpreadsheetColumnAnalysisResult } from '#schema/generation/results'
import type { SpreadsheetColumnAnalysisRequest } from '#schema/generation/text-requests'
import { SHOT_TEXTS } from '#schema/production/generated-script'
import { SCRIPT_SPREADSHEET_FIELDS } from '#schema/production/spreadsheet-source'
import { clamp, type JsonRecord, toRecord } from '#schema/record-reading'
import { parseJsonObject } from './client/answer-reading'
import { INTEGER, membersOf, NUMBER, nullable, objectOf } from './client/response-schema'
import type { TextModel } from './client/text-model'

type ColumnMapping = Pick<SpreadsheetColumnAnalysisResult, 'mapping' | 'confidence'>

/**
 * The text fields are listed from SHOT_TEXTS, whereas shotNumber, duration, the asset hints and
 * continuity are spelled out by hand.
 */
const SYSTEM_PROMPT = [
  "You are TovanStudio's spreadsheet-column mapper.",
  'Map the columns of an imported storyboard to the fixed fields of the response schema; the value of a field is the index of its column.',
  'Use both the header labels and the sample values. Never rewrite, translate, merge, or split cell content.',
  'Each source column maps to at most one field. Use null when the evidence is insufficient.',
  `shotNumber is the sequential shot index; duration is the clip length in seconds; characters, scene, and props are optional asset hints; ${Object.values(
    SHOT_TEXTS,
  )
    .map(({ column, meaning }) => `${column} is ${meaning}`)
    .join('; ')}; continuity is cross-shot state, direction, position, wardrobe, or prop continuity.`,
  'Give every non-null mapping a confidence from 0 to 1.',
  'Return strict JSON only.',
].join('\n')

/**
 * Every mapping may be null, which is how the model says that no column fits; the reader below
 * drops such a field.
 */
const spreadsheetColumnMappingResponseSchema = objectOf({
  mapping: objectOf(membersOf(SCRIPT_SPREADSHEET_FIELDS, nullable(INTEGER))),
  confidence: objectOf(membersOf(SCRIPT_SPREADSHEET_FIELDS, nullable(NUMBER)), SCRIPT_SPREADSHEET_FIELDS),
})

export async function analyzeSpreadsheetColumns(
  model: TextModel,
  { columns }: SpreadsheetColumnAnalysisRequest,
): Promise<SpreadsheetColumnAnalysisResult> {
  const text = await model.ask({
    purpose: 'spreadsheet column mapping',
    system: SYSTEM_PROMPT,
    user: JSON.stringify({ columns: columns.map(({ index, label, samples }) => ({ index, label, samples })) }),
    temperature: 0.1,
    tokenBudget: Math.min(model.maxOutputTokens, 2048),
    schema: spreadsheetColumnMappingResponseSchema,
  })
  return { ...model.receipt, analyzedAt: new Date().toISOString(), ...readSpreadsheetColumnMapping(parseJsonObject(text), columns) }
}

/** A column goes to the first field that it is proposed for. Proposals that name no free column are dropped. */
export function readSpreadsheetColumnMapping(answer: JsonRecord, columns: readonly { index: number }[]): ColumnMapping {
  const free = new Set(columns.map(({ index }) => index))
  const result: ColumnMapping = { mapping: {}, confidence: {} }
  for (const field of SCRIPT_SPREADSHEET_FIELDS) {
    const index = toRecord(answer.mapping)[field]
    // Set.delete is true only for a column that is still free, so one call both checks the index
    // and claims it. With columns 0 to 2, an index of 7 is dropped, and so is a second field that
    // proposes 2.
    if (typeof index !== 'number' || !free.delete(index)) continue
    result.mapping[field] = index
    const confidence = toRecord(answer.confidence)[field]
    // A confidence of 1.4 is stored as 1. Without a number the field stays mapped and merely has
    // no confidence.
    if (typeof confidence === 'number') result.confidence[field] = clamp(confidence, 0, 1)
  }
  return result
}
