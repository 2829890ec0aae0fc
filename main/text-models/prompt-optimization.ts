import { randomUUID } from 'node:crypto'
import { failureMessage } from '#schema/generation/generation-error'
import type { VideoPromptOptimizationResult } from '#schema/generation/results'
import type { VideoPromptOptimizationRequest } from '#schema/generation/text-requests'
import { readNotShown } from '#schema/prompts/writing/not-shown'
import { prepareOptimizedVideoPrompt } from '#schema/prompts/writing/optimized-video-prompt'
import { findVideoPromptSourceShot } from '#schema/prompts/timeline/timed-video-prompt'
import { VIDEO_PROMPT_MAX_LENGTH } from '#schema/prompts/video/video-prompt-length'
import {
  buildVideoPromptPolishRequest,
  preparePolishedVideoPrompt,
  VIDEO_PROMPT_POLISH_SYSTEM_PROMPT,
} from '#schema/prompts/video/video-prompt-polish'
import {
  buildVideoPromptOptimizationRequest,
  VIDEO_PROMPT_OPTIMIZATION_SYSTEM_PROMPT,
} from '#schema/scripts/prompt-sources/video-prompt-optimization'
import { cleanTextBlock, parseJsonObject, stripCodeFence } from './client/answer-reading'
import { objectOf, STRING } from './client/response-schema'
import type { TextModel } from './client/text-model'
import { TextModelError } from './client/text-model-error'
import type { ModelCall } from './client/transports'

const REFUSAL = /^(?:I(?:['’]m| am) (?:sorry|unable)|sorry\b|I (?:can['’]t|cannot)|as an AI|(?:很|非常)?抱歉|对不起|我(?:无法|不能))/iu

/** The request has been through `prepareVideoPromptSourceInput`. */
export async function optimizeVideoPrompt(
  model: TextModel,
  request: VideoPromptOptimizationRequest,
): Promise<VideoPromptOptimizationResult> {
  const isPolish = request.optimizationMode === 'polish'
  const shot = findVideoPromptSourceShot(request)
  const call: ModelCall = {
    purpose: 'optimize video prompt',
    system: isPolish ? VIDEO_PROMPT_POLISH_SYSTEM_PROMPT : VIDEO_PROMPT_OPTIMIZATION_SYSTEM_PROMPT,
    user: isPolish ? buildVideoPromptPolishRequest(request) : buildVideoPromptOptimizationRequest(request),
    temperature: 0.2,
    tokenBudget: videoPromptOptimizationTokenBudget(model.maxOutputTokens, shot?.timelineSegments?.length ?? 0),
    schema: objectOf({ prompt: STRING }),
    schemaName: 'video_prompt',
    describesAnswer: true,
  }
  const subject = { ...model.receipt, shotId: shot?.id, shotIndex: shot?.index, inputCharacters: call.user.length }
  const entry = { event: 'video_prompt_optimization', requestId: randomUUID(), ...subject }
  const startedAt = Date.now()
  const response = (ok: boolean) => ({ ...entry, phase: 'response', ok, elapsedMs: Date.now() - startedAt })

  console.info(JSON.stringify({ ...entry, phase: 'request' }))
  try {
    const { prompt: written, ...read } = readNotShown(await askForPrompt(model, call), call.user)
    const prompt = isPolish ? preparePolishedVideoPrompt(written, request) : prepareOptimizedVideoPrompt(written, shot)
    console.info(JSON.stringify({ ...response(true), outputCharacters: prompt.length }))
    return { ...model.receipt, optimizedAt: new Date().toISOString(), prompt, ...read }
  } catch (failure) {
    console.error(JSON.stringify({ ...response(false), error: failureMessage(failure) }))
    throw failure
  }
}

function videoPromptOptimizationTokenBudget(configured: number, cutCount: number): number {
  return Math.max(4096, Math.min(8192 + 1536 * cutCount, 65_536, configured))
}

async function askForPrompt(model: TextModel, call: ModelCall): Promise<string> {
  const answer = await model.answer(call)
  // Some providers close the JSON of an answer that they cut off.
  if (answer.cutOff) {
    throw new TextModelError(
      '[VIDEO_PROMPT_TIMELINE_INCOMPLETE] Provider output token limit reached; increase the configured output budget or split the generation unit.',
    )
  }
  const prompt = readWrittenPrompt(model.textOf(answer))
  if (prompt.length > VIDEO_PROMPT_MAX_LENGTH) {
    throw new TextModelError(
      '[VIDEO_PROMPT_TIMELINE_TOO_LONG] Optimized prompt exceeds the complete-text limit; split the generation unit.',
    )
  }
  if (prompt === '') throw new TextModelError('Text provider did not return an optimized video prompt.')
  return prompt
}

/** Some models answer with the bare prompt. It is paid for like any other. */
function readWrittenPrompt(text: string): string {
  const bare = stripCodeFence(text)
  const isBare = !/^\{|\{\s*"prompt"/u.test(bare) && !REFUSAL.test(bare)
  return cleanTextBlock(isBare ? bare : parseJsonObject(text).prompt)
}
