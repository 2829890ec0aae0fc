import { failureMessage } from '#schema/generation/generation-error'
import { cutText, type JsonRecord } from '#schema/record-reading'
import { SCRIPT_GENERATION_TIMEOUT_MS } from '#schema/scripts/shot-plan'
import { parseJsonObject } from '../client/answer-reading'
import type { TextModel } from '../client/text-model'
import { TextModelError } from '../client/text-model-error'
import type { ModelCall } from '../client/transports'
import { MAX_SCRIPT_SOURCE_CHARACTERS } from './script-prompt'

/** Asked for even when less is configured: a script that is cut off has to be paid for twice. */
const SCRIPT_OUTPUT_TOKENS = 65_536

/** The script's JSON. An answer that can't be parsed gets one call to repair it. */
export async function askForScript(model: TextModel, call: Omit<ModelCall, 'tokenBudget' | 'timeoutMs'>): Promise<JsonRecord> {
  const limits = { tokenBudget: Math.max(SCRIPT_OUTPUT_TOKENS, model.maxOutputTokens), timeoutMs: SCRIPT_GENERATION_TIMEOUT_MS }
  const text = await model.ask({ ...call, ...limits })
  try {
    return parseJsonObject(text)
  } catch (initial) {
    const repaired = await model.answer({
      ...limits,
      purpose: 'repair script JSON',
      system: 'Return exactly one complete JSON object that matches the supplied schema, without Markdown or explanation.',
      user: buildScriptJsonRepairPrompt(call.user, text),
      temperature: 0.1,
      schema: call.schema,
      schemaName: 'repaired_script',
      streamed: true,
    })
    try {
      return parseJsonObject(model.textOf(repaired))
    } catch (repair) {
      throw scriptJsonRepairError(initial, repair, text.length, repaired.cutOff)
    }
  }
}

function buildScriptJsonRepairPrompt(sourcePrompt: string, invalidText: string): string {
  return [
    'Repair the invalid or truncated script JSON below.',
    'Keep all recoverable story, asset, dialogue, shot order, timing, mention, and finalPrompt content.',
    'Complete missing required fields from the request without inventing unrelated plot events.',
    'Return one complete JSON object only.',
    '',
    'Original request:',
    cutText(sourcePrompt, MAX_SCRIPT_SOURCE_CHARACTERS),
    '',
    'Invalid JSON:',
    cutText(invalidText, MAX_SCRIPT_SOURCE_CHARACTERS),
  ].join('\n')
}

/** A script that is longer than the model may write would fail again, and be paid again: the user is told to shorten the text. */
function scriptJsonRepairError(initial: unknown, repair: unknown, received: number, cutOff: boolean): TextModelError {
  return new TextModelError(
    `Script JSON was incomplete after an automatic repair attempt (${received} characters received). Initial parse: ${failureMessage(initial)} Repair parse: ${failureMessage(repair)}`,
    { code: cutOff ? 'SCRIPT_RESPONSE_TRUNCATED' : 'SCRIPT_RESPONSE_JSON_INVALID' },
  )
}
