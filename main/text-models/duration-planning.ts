/*
 * Plans how long each row of an imported storyboard lasts, without touching the rows themselves.
 * The model proposes lengths by row number, each proposal is checked against the limits, and the
 * plan is then built by walking the [SHOT_n] markers of the source text, so that text decides
 * which shots exist and in what order. Lengths authored in the sheet win over the model's. A plan
 * that misses a row or names one that doesn't exist is refused as a whole.
 */
import type { ScriptGenerationResult } from '#schema/generation/results'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { type JsonRecord, numberOr, toList, toRecord } from '#schema/record-reading'
import { MIN_GENERATION_SECONDS } from '#schema/scripts/shots/shot-merging'
import { MIN_EDITORIAL_DURATION_SECONDS } from '#schema/scripts/spreadsheets/spreadsheet-import'
import { parseJsonObject } from './client/answer-reading'
import { INTEGER, listOf, NUMBER, objectOf, STRING } from './client/response-schema'
import type { TextModel } from './client/text-model'
import { TextModelError } from './client/text-model-error'
import { createPlanScript, type PlannedShot, planTokenBudget } from './plan-script'
import { positiveSeconds, resolveGenerationDurationCapSeconds } from './request-settings'

type Lengths = Pick<PlannedShot, 'durationSeconds' | 'editorialDurationSeconds'>

/** A row's marker, and the lengths that follow it when the sheet gave them. */
const ROW = /^\[SHOT_(\d+)\]$(?:\ndurationMode: authored\ndurationSeconds: ([\d.]+)\neditorialDurationSeconds: ([\d.]+))?/gmu

const spreadsheetDurationPlanningResponseSchema = objectOf({
  durations: listOf(
    objectOf({ index: INTEGER, sourceUnitId: STRING, durationSeconds: NUMBER, editorialDurationSeconds: NUMBER }, ['sourceUnitId']),
  ),
})

export async function planSpreadsheetDurations(model: TextModel, request: ScriptGenerationRequest): Promise<ScriptGenerationResult> {
  const { prompt, sourceText = '' } = request
  // The same cap goes into the prompt and into the check of the answer, so the model is judged by
  // the limit it was told.
  const capSeconds = resolveGenerationDurationCapSeconds(request)
  const text = await model.ask({
    purpose: 'spreadsheet duration planning',
    system: buildSpreadsheetDurationPlanningSystemPrompt(capSeconds, positiveSeconds(request.pacingShotSeconds)),
    user: `${prompt}\n\n${sourceText}`,
    temperature: 0.1,
    tokenBudget: planTokenBudget(model.maxOutputTokens, sourceText, 2048, 8192, 50),
    schema: spreadsheetDurationPlanningResponseSchema,
  })
  const shots = readDurationPlan(parseJsonObject(text), sourceText, capSeconds)
  const script = createPlanScript('Spreadsheet duration plan', 'AI-planned timing for imported storyboard rows.', shots)
  return { ...model.receipt, generatedAt: new Date().toISOString(), script }
}

/**
 * The limits 4 and 0.5 are written out in this text, while readPlannedLengths takes its own from
 * constants. Whoever changes one side has to keep the other in step, or the model is asked for
 * lengths that are then turned away.
 */
function buildSpreadsheetDurationPlanningSystemPrompt(capSeconds: number, pacingSeconds: number | undefined): string {
  // Built even without a pacing, but it joins the prompt only when pacingSeconds is set.
  const pacing = `The selected visual style paces at about ${pacingSeconds} seconds per shot. That is a soft target for automatic rows, behind the performed action, the length of the dialogue, and authored durations.`
  return [
    "You are TovanStudio's spreadsheet shot-duration planner.",
    'Return strict JSON with one durations item for every [SHOT_nnnn] block, in the same order; index is the number in the marker.',
    'Keep authored durations exactly, sub-second decimals such as 0.8 or 1.5 included; never round them.',
    'Time automatic rows only from the supplied visible action, dialogue, performance, camera movement, sound, continuity, and row evidence.',
    `For automatic rows durationSeconds is a whole number from 4 through ${capSeconds}, the selected video model's per-clip limit: the shortest generation unit that performs the shot clearly.`,
    'editorialDurationSeconds lies between 0.5 and durationSeconds.',
    ...(pacingSeconds ? [pacing] : []),
    'Never give all rows one mechanical default.',
    'Never add, remove, merge, split, reorder, or rewrite shots.',
  ].join('\n')
}

/** Authored rows keep the sheet's lengths, which may lie outside what the model is allowed to choose. */
function readDurationPlan(answer: JsonRecord, sourceText: string, capSeconds: number): PlannedShot[] {
  // Keyed by the number in the marker; sourceUnitId plays no part in the matching. If the model
  // gives a number twice, the later valid entry replaces the earlier one.
  const planned = new Map<number, Lengths>()
  for (const entry of toList(answer.durations).map(toRecord)) {
    const lengths = readPlannedLengths(entry, capSeconds)
    // An entry with unusable lengths is skipped here without an error. It fails the plan further
    // down only if an automatic row needed it.
    if (lengths && Number.isInteger(entry.index)) planned.set(Number(entry.index), lengths)
  }
  const rows = Array.from(sourceText.matchAll(ROW))
  const shots = rows.flatMap(([, marker, generated, cut]) => {
    // Number drops the leading zeros, so [SHOT_0007] meets the model's index 7.
    const index = Number(marker)
    const lengths = generated ? { durationSeconds: Number(generated), editorialDurationSeconds: Number(cut) } : planned.get(index)
    // Deleted for authored rows too, so a proposal for such a row is ignored instead of counting
    // as surplus. A second automatic row with the same number finds nothing left.
    planned.delete(index)
    return lengths ? [{ id: `spreadsheet_duration_plan_${index}`, index, ...lengths }] : []
  })
  // What remains in planned names rows that the source lacks. With automatic rows 1 and 2, an
  // answer for 1 alone leaves a row without lengths, and an answer for 1, 2 and 3 leaves one entry
  // over; both throw.
  if (rows.length === 0 || shots.length < rows.length || planned.size > 0) {
    throw new TextModelError('Spreadsheet duration planner returned an incomplete or invalid plan.', { code: 'PROVIDER_RESPONSE_INVALID' })
  }
  return shots
}

function readPlannedLengths(entry: JsonRecord, capSeconds: number): Lengths | undefined {
  const durationSeconds = numberOr(entry.durationSeconds, 0)
  const editorial = numberOr(entry.editorialDurationSeconds, 0)
  // Only model proposals pass through these limits. With a cap of 10, a length of 5.5 or 12 is
  // refused, not rounded or clamped.
  if (!Number.isInteger(durationSeconds) || durationSeconds < MIN_GENERATION_SECONDS || durationSeconds > capSeconds) return undefined
  if (editorial < MIN_EDITORIAL_DURATION_SECONDS || editorial > durationSeconds) return undefined
  // Rounding to tenths can't lift the cut above the clip, because durationSeconds is whole: 4.26
  // becomes 4.3, and 4.97 in a clip of 5 becomes 5.
  return { durationSeconds, editorialDurationSeconds: Math.round(editorial * 10) / 10 }
}
