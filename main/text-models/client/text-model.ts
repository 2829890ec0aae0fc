import type { TextProviderConfig } from '#schema/generation/provider-configs'
import type { TextModelResult, TextModelUsage } from '#schema/generation/results'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import { withoutKey } from '../../provider-keys/provider-messages'
import { joinEventStream } from './event-stream'
import { failureWithoutKey, httpFailure, TextModelError } from './text-model-error'
import { chatCompletions, type ModelAnswer, type ModelCall, nativeGemini, type Transport, withSchemaText } from './transports'
import type { RecallAnswer } from './unfinished-orders'

const MIN_WAIT_MS = 120_000
/** A slow model's pace. A provider that doesn't stream sends nothing before all is written, and is paid for it all the same. */
const MS_PER_TOKEN = 25

/** The configured model for the length of one operation. It sums up the usage of all calls made through it. */
export class TextModel {
  readonly #config: TextProviderConfig
  readonly #fetch: typeof globalThis.fetch
  readonly #transport: Transport
  readonly #recall: RecallAnswer
  #usage: TextModelUsage | undefined

  constructor(config: TextProviderConfig, fetch: typeof globalThis.fetch, recall: RecallAnswer = (_question, ask) => ask()) {
    this.#config = config
    this.#fetch = fetch
    this.#recall = recall
    this.#transport = config.provider === 'gemini' && config.apiMode === 'native' ? nativeGemini : chatCompletions
  }

  get maxOutputTokens(): number {
    return this.#config.maxOutputTokens
  }

  /** Who answered, and what it has used so far. */
  get receipt(): TextModelResult {
    return { provider: this.#config.provider, model: this.#config.textModel, ...(this.#usage && { usage: this.#usage }) }
  }

  /** The model's text. */
  async ask(call: ModelCall): Promise<string> {
    return this.textOf(await this.answer(call))
  }

  async answer(call: ModelCall): Promise<ModelAnswer> {
    try {
      const { apiKey: _secret, ...model } = this.#config
      const answer = await this.#recall({ model, call }, async () => this.#transport.read(await this.#exchange(call)))
      this.#usage = mergeUsage(this.#usage, answer.usage)
      return answer
    } catch (failure) {
      throw failureWithoutKey(failure, this.#config.apiKey)
    }
  }

  textOf({ text }: ModelAnswer): string {
    if (text === '') throw new TextModelError(this.#transport.noTextMessage)
    return text
  }

  async #exchange(call: ModelCall): Promise<JsonRecord> {
    const response = await this.#fetchWithTimeout(call)
    if (response.ok && call.streamed && response.body) return joinEventStream(response.body.pipeThrough(new TextDecoderStream()))
    const body = await response.text()
    if (response.ok) return toRecord(JSON.parse(body))
    const adjusted = this.#adjustRefused(call, response.status, body)
    if (adjusted) return this.#exchange(adjusted)
    const name = this.#transport === nativeGemini ? 'Gemini' : this.#config.provider
    throw httpFailure(response.status, withoutKey(body, this.#config.apiKey), `${name} ${call.purpose} HTTP ${response.status}`)
  }

  /** The call without what the provider refused. A refused request cost nothing; no other failure is ever sent again. */
  #adjustRefused(call: ModelCall, status: number, refusal: string): ModelCall | undefined {
    if (status === 404 && call.mayDropSchema && call.schema && this.#transport === nativeGemini) {
      console.warn('[gemini] script responseSchema rejected with 404; retrying without structured schema')
      return { ...call, schema: undefined, system: withSchemaText(call.system, call.schema) }
    }
    if (status !== 400) return undefined
    if (call.temperature !== undefined && /temperature/iu.test(refusal) && /unsupported|not support/iu.test(refusal)) {
      return { ...call, temperature: undefined }
    }
    const namesBudget = refusal.includes(String(call.tokenBudget)) || /max_?(?:completion_?|output_?)?tokens/iu.test(refusal)
    return namesBudget && call.tokenBudget > this.maxOutputTokens ? { ...call, tokenBudget: this.maxOutputTokens } : undefined
  }

  /** The timer ends with the head of the response, so that it never cuts a long answer off. */
  async #fetchWithTimeout(call: ModelCall): Promise<Response> {
    const { url, headers, body } = this.#transport.request(this.#config, call)
    const timeout = new AbortController()
    const timer = setTimeout(() => timeout.abort(), call.timeoutMs ?? Math.max(MIN_WAIT_MS, call.tokenBudget * MS_PER_TOKEN))
    try {
      const init = { method: 'POST', headers: { ...headers, 'Content-Type': 'application/json' }, body: JSON.stringify(body) }
      return await this.#fetch(url, { ...init, signal: timeout.signal })
    } catch (failure) {
      throw timeout.signal.aborted ? new TextModelError('Text provider request timed out.') : failure
    } finally {
      clearTimeout(timer)
    }
  }
}

function mergeUsage(first: TextModelUsage | undefined, second: TextModelUsage | undefined): TextModelUsage | undefined {
  if (!first || !second) return first ?? second
  const sum = (key: keyof TextModelUsage) => (first[key] ?? 0) + (second[key] ?? 0)
  return { promptTokens: sum('promptTokens'), completionTokens: sum('completionTokens'), totalTokens: sum('totalTokens') }
}
