import type { TextProviderConfig } from '#schema/generation/provider-configs'
import type { TextModelUsage } from '#schema/generation/results'
import { buildGeminiGenerateUrl, buildTextOpenAIChatUrl } from '#schema/generation/text-model-addresses'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { readTextContent, reportedFailure } from './event-stream'
import type { FittedCall } from './model-terms'
import { isTooDeep, type ResponseSchema, toTextJsonSchema } from './response-schema'
import { contentRefusal } from './text-model-error'
import { withoutThoughts } from './thoughts'

/** One request to the model, whichever protocol carries it. */
export interface ModelCall {
  /** What it is for, in the message of a failure without words of its own. */
  purpose: string
  system: string
  user: string
  temperature: number | undefined
  tokenBudget: number
  /** Until the head of the response. By default as long as the budget takes to write. */
  timeoutMs?: number
  schema: ResponseSchema | undefined
  /** With a name, chat completions are held to the schema where the model can do that. */
  schemaName?: string
  /** The texts tell the answer's keys, so a model that can't be held to the schema needn't be shown it. */
  describesAnswer?: boolean
  /** On chat completions. Gateways drop a connection that stays silent for minutes. */
  streamed?: boolean
  /** Hears a streamed answer as it arrives. */
  onText?: ((piece: string) => void) | undefined
}

export interface ModelAnswer {
  /** Empty when the model wrote nothing. */
  text: string
  usage: TextModelUsage | undefined
  /** The model stopped at the token budget. */
  cutOff: boolean
}

export interface Transport {
  /** What holds the model to the answer's shape. Without it the shape is told in words. */
  schemaFor(config: TextProviderConfig, call: FittedCall): ResponseSchema | undefined
  request(config: TextProviderConfig, call: FittedCall): { url: string; headers?: Record<string, string>; body: JsonRecord }
  read(response: JsonRecord): ModelAnswer
  noTextMessage: string
}

const GEMINI_REFUSALS = /^(?:SAFETY|BLOCKLIST|SPII|RECITATION|PROHIBITED_CONTENT|IMAGE_\w+)$/u

/** Others may refuse a field that they don't know. */
const REPORTS_STREAMED_USAGE: readonly TextProviderConfig['provider'][] = ['openai', 'openrouter']

export const nativeGemini: Transport = {
  schemaFor: (_config, { schema, takesNoSchema }) => (takesNoSchema || !schema || isTooDeep(schema) ? undefined : schema),
  request(config, call) {
    const responseSchema = this.schemaFor(config, call)
    const { temperature, tokenBudget } = call
    const [system, user] = textsOf(call, responseSchema)
    return {
      url: buildGeminiGenerateUrl(config),
      body: {
        systemInstruction: system && { parts: [{ text: system }] },
        contents: [{ role: 'user', parts: [{ text: user }] }],
        generationConfig: {
          temperature,
          maxOutputTokens: tokenBudget,
          responseMimeType: call.takesNoJsonMode ? undefined : 'application/json',
          responseSchema,
        },
      },
    }
  },
  read({ candidates, usageMetadata, promptFeedback }) {
    const { content, finishReason } = toRecord(toList(candidates)[0])
    const blocked = toText(toRecord(promptFeedback).blockReason)
    const refused = blocked || (GEMINI_REFUSALS.test(toText(finishReason)) && toText(finishReason))
    if (refused) throw contentRefusal(refused)
    return {
      text: readTextContent(toRecord(content).parts).trim(),
      usage: readUsage(usageMetadata, 'promptTokenCount', 'candidatesTokenCount', 'totalTokenCount'),
      cutOff: finishReason === 'MAX_TOKENS',
    }
  },
  noTextMessage: 'Gemini extraction response did not contain text.',
}

export const chatCompletions: Transport = {
  schemaFor({ provider, textModel }, call) {
    const canBeHeld = call.schemaName && provider === 'gemini' && /^(?:gemini-|$)/iu.test(textModel)
    return canBeHeld && !call.takesNoSchema && call.schema && !isTooDeep(call.schema) ? call.schema : undefined
  },
  request(config, call) {
    const schema = this.schemaFor(config, call)
    const [system, user] = textsOf(call, schema)
    return {
      url: buildTextOpenAIChatUrl(config),
      headers: { Authorization: `Bearer ${config.apiKey}` },
      body: {
        model: config.textModel,
        messages: [...(system ? [{ role: 'system', content: system }] : []), { role: 'user', content: user }],
        temperature: call.temperature,
        ...textTokenLimitParam(call.limitsCompletion ? { provider: 'openai' } : config, call.tokenBudget),
        response_format: schema
          ? { type: 'json_schema', json_schema: { name: call.schemaName, strict: true, schema: toTextJsonSchema(schema) } }
          : call.takesNoJsonMode
            ? undefined
            : { type: 'json_object' },
        ...(call.streamed && { stream: true }),
        ...(call.streamed && REPORTS_STREAMED_USAGE.includes(config.provider) && { stream_options: { include_usage: true } }),
      },
    }
  },
  read({ choices, usage, error }) {
    const { message, finish_reason, error: ownError } = toRecord(toList(choices)[0])
    if (error || ownError) throw reportedFailure(error || ownError)
    const refusal = toText(toRecord(message).refusal) || (finish_reason === 'content_filter' ? finish_reason : '')
    if (refusal) throw contentRefusal(refusal)
    return {
      text: withoutThoughts(readTextContent(toRecord(message).content)),
      usage: readUsage(usage, 'prompt_tokens', 'completion_tokens', 'total_tokens'),
      cutOff: finish_reason === 'length',
    }
  },
  noTextMessage: 'Gemini OpenAI-compatible extraction response did not contain message content.',
}

/** OpenAI's own models refuse the older name, which is the only one that many other servers know. */
export function textTokenLimitParam({ provider }: Pick<TextProviderConfig, 'provider'>, budget: number): Record<string, number> {
  return provider === 'openai' ? { max_completion_tokens: budget } : { max_tokens: budget }
}

/** Without a first text, the instructions stand in the second. */
function textsOf(call: FittedCall, held: ResponseSchema | undefined): [system: string | undefined, user: string] {
  const instructions = instructionsOf(call, held)
  return call.takesNoSystem ? [undefined, `${instructions}\n\n${call.user}`] : [instructions, call.user]
}

function instructionsOf({ system, schema, describesAnswer }: ModelCall, held: ResponseSchema | undefined): string {
  if (!schema || held || describesAnswer) return system
  return `${system}\nAnswer with one JSON object that matches this JSON Schema:\n${JSON.stringify(toTextJsonSchema(schema))}`
}

function readUsage(usage: unknown, ...keys: [prompt: string, completion: string, total: string]): TextModelUsage | undefined {
  if (!isRecord(usage)) return undefined
  const [promptTokens, completionTokens, totalTokens] = keys.map((key) => (typeof usage[key] === 'number' ? usage[key] : undefined))
  return { promptTokens, completionTokens, totalTokens }
}
