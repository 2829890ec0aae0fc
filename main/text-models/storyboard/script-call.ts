import { failureMessage } from '#schema/generation/generation-error'
import { cutText, type JsonRecord } from '#schema/record-reading'
import { SCRIPT_GENERATION_TIMEOUT_MS } from '#schema/scripts/shot-plan'
import { parseJsonObject } from '../client/answer-reading'
import type { TextModel } from '../client/text-model'
import { TextModelError } from '../client/text-model-error'
import type { ModelAnswer, ModelCall } from '../client/transports'
import { buildContinuationRequest, continueScript, readBegunScript } from './begun-script'
import { MAX_SCRIPT_SOURCE_CHARACTERS } from './script-prompt'

/** Asked for even when less is configured: a script that is cut off takes a second call. */
const SCRIPT_OUTPUT_TOKENS = 65_536

/**
 * The script's JSON. An answer that can't be read gets one more call: for the rest, when it broke off among its shots, and else
 * to repair it.
 */
export async function askForScript(model: TextModel, call: Omit<ModelCall, 'tokenBudget' | 'timeoutMs'>): Promise<JsonRecord> {
  const limits = { tokenBudget: Math.max(SCRIPT_OUTPUT_TOKENS, model.maxOutputTokens), timeoutMs: SCRIPT_GENERATION_TIMEOUT_MS }
  const first = await model.answer({ ...call, ...limits })
  const text = model.textOf(first)
  try {
    return parseJsonObject(text)
  } catch (initial) {
    const begun = readBegunScript(text, call.schema)
    if (begun?.isWhole) return begun.script
    // Written anew, it would be cut off at the same length, and be paid for twice.
    if (!begun && first.cutOff) throw unreadableScript(text.length, first, initial)
    const second = await model.answer({
      ...limits,
      ...(begun ? buildContinuationRequest(call, begun.script) : buildRepairRequest(call, text)),
      temperature: 0.1,
      schemaName: 'repaired_script',
      streamed: true,
    })
    try {
      const answer = parseJsonObject(model.textOf(second))
      return begun ? continueScript(begun.script, answer) : answer
    } catch (repair) {
      throw unreadableScript(text.length, second, initial, repair)
    }
  }
}

function buildRepairRequest({ user, schema }: Pick<ModelCall, 'user' | 'schema'>, invalidText: string) {
  return {
    purpose: 'repair script JSON',
    system: 'Return exactly one complete JSON object that matches the supplied schema, without Markdown or explanation.',
    user: [
      'Repair the invalid or truncated script JSON below.',
      'Keep all recoverable story, asset, dialogue, shot order, timing, mention, and finalPrompt content.',
      'Complete missing required fields from the request without inventing unrelated plot events.',
      'Return one complete JSON object only.',
      '',
      'Original request:',
      cutText(user, MAX_SCRIPT_SOURCE_CHARACTERS),
      '',
      'Invalid JSON:',
      cutText(invalidText, MAX_SCRIPT_SOURCE_CHARACTERS),
    ].join('\n'),
    schema,
  }
}

/** For a script that is longer than the model may write, the user is told to shorten the text. */
function unreadableScript(received: number, { cutOff }: ModelAnswer, initial: unknown, repair?: unknown): TextModelError {
  const message = repair
    ? `Script JSON was incomplete after an automatic repair attempt (${received} characters received). Initial parse: ${failureMessage(initial)} Repair parse: ${failureMessage(repair)}`
    : `Script JSON was cut off at the model's output limit (${received} characters received). Initial parse: ${failureMessage(initial)}`
  return new TextModelError(message, { code: cutOff ? 'SCRIPT_RESPONSE_TRUNCATED' : 'SCRIPT_RESPONSE_JSON_INVALID' })
}
