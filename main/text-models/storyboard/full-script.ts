import { randomUUID } from 'node:crypto'
import { failureMessage, normalizeGenerationError } from '#schema/generation/generation-error'
import type { ScriptGenerationResult } from '#schema/generation/results'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import type { TextModel } from '../client/text-model'
import { normalizeScript } from './normalize-script'
import { askForScript } from './script-call'
import { buildScriptPrompt } from './script-prompt'
import { scriptResponseSchema } from './script-schema'
import { scriptSystemPrompt } from './system-prompts'

/** Shots and assets in one answer. */
export async function generateFullScript(
  model: TextModel,
  request: ScriptGenerationRequest,
  tellShots?: (count: number) => void,
): Promise<ScriptGenerationResult> {
  const user = buildScriptPrompt(request)
  try {
    const call = {
      purpose: 'generate script',
      system: scriptSystemPrompt,
      user,
      temperature: 0.25,
      schema: scriptResponseSchema,
      streamed: true,
    }
    const answer = await askForScript(model, call, tellShots)
    return { ...model.receipt, generatedAt: new Date().toISOString(), script: await normalizeScript(answer, request) }
  } catch (failure) {
    logFailure(model, request, failure)
    throw failure
  }
}

function logFailure({ receipt }: TextModel, { runId }: ScriptGenerationRequest, failure: unknown): void {
  const { code, detail, category, retryable } = normalizeGenerationError(failure)
  console.error(
    JSON.stringify({
      event: 'local_script_generation_failed',
      stage: 'failed',
      executionMode: 'local_byok',
      provider: receipt.provider,
      modelId: receipt.model,
      requestId: randomUUID(),
      runId,
      errorName: failure instanceof Error ? failure.name : 'Error',
      errorCode: code,
      errorMessage: failureMessage(failure),
      errorDetail: detail,
      category,
      retryable,
    }),
  )
}
