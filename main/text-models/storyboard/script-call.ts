import { failureMessage } from '#schema/generation/generation-error'
import { cutText, type JsonRecord, toList } from '#schema/record-reading'
import { SCRIPT_GENERATION_TIMEOUT_MS } from '#schema/scripts/shots/shot-plan'
import { parseJsonObject } from '../client/answer-reading'
import type { TextModel } from '../client/text-model'
import { TextModelError } from '../client/text-model-error'
import type { ModelAnswer, ModelCall } from '../client/transports'
import { countShots } from './count-shots'
import { buildContinuationRequest, continueScript, readScript, type WrittenScript } from './written-script'
import { MAX_SCRIPT_SOURCE_CHARACTERS } from './script-prompt'

/** Asked for even when less is configured: every further answer costs the whole request once more. */
const SCRIPT_OUTPUT_TOKENS = 65_536
/** What a model writes within the hour that a run has. */
const MAX_ANSWERS = 4

/** The script's JSON. One that breaks off among its shots is continued; any other that can't be read gets one call to repair it. */
export async function askForScript(
  model: TextModel,
  call: Omit<ModelCall, 'tokenBudget' | 'timeoutMs'>,
  tellShots: (count: number) => void = () => {},
): Promise<JsonRecord> {
  const limits = { tokenBudget: Math.max(SCRIPT_OUTPUT_TOKENS, model.maxOutputTokens), timeoutMs: SCRIPT_GENERATION_TIMEOUT_MS }
  const later = { ...limits, temperature: 0.1, schemaName: 'repaired_script', streamed: true }
  const first = await model.answer({ ...call, ...limits, onText: countShots(tellShots) })
  const text = model.textOf(first)
  let written: WrittenScript
  try {
    written = readScript(text, call.schema)
  } catch (initial) {
    // Written anew, it would be cut off at the same length.
    if (first.cutOff) throw cutOffScript(failureMessage(initial))
    const repaired = await model.answer({ ...later, ...buildRepairRequest(call, text), onText: countShots(tellShots) })
    try {
      return parseJsonObject(model.textOf(repaired))
    } catch (repair) {
      throw scriptJsonRepairError(initial, repair, text.length, repaired)
    }
  }
  for (let answers = 1; !written.isWhole; answers += 1) {
    if (answers === MAX_ANSWERS) throw cutOffScript(`${answers} answers did not reach its end.`)
    const onText = countShots(tellShots, toList(written.script.shots).length)
    const next = await model.answer({ ...later, ...buildContinuationRequest(call, written.script), onText })
    try {
      written = continueScript(written.script, model.textOf(next))
    } catch (failure) {
      throw cutOffScript(failureMessage(failure))
    }
  }
  return written.script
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

function scriptJsonRepairError(initial: unknown, repair: unknown, received: number, { cutOff }: ModelAnswer): TextModelError {
  return new TextModelError(
    `Script JSON was incomplete after an automatic repair attempt (${received} characters received). Initial parse: ${failureMessage(initial)} Repair parse: ${failureMessage(repair)}`,
    { code: cutOff ? 'SCRIPT_RESPONSE_TRUNCATED' : 'SCRIPT_RESPONSE_JSON_INVALID' },
  )
}

/** The user is told to shorten the text. */
function cutOffScript(detail: string): TextModelError {
  return new TextModelError(`The script is longer than the model may write: ${detail}`, { code: 'SCRIPT_RESPONSE_TRUNCATED' })
}
