/*
 * Translates between two wire formats and one common form of conversation and completion. For
 * either format, one method reads the request, one throws a refusal for what the service wouldn't
 * accept, and one writes the completion back, for chat also as an event stream. The checks call
 * their own read through "this", so they must be called on the protocol object and not detached
 * from it. The helpers below count tokens roughly, cut a text to its limit and test it against the
 * context window.
 */
import { type JsonRecord, numberOr, toList, toRecord, toText } from '#schema/record-reading'
import { Refusal, type ServiceAnswer, type ServiceRequest } from '../loopback-service'
import type { Conversation } from './operations'
import { checkGeminiSchemas } from './schema-checks'

export interface Completion {
  text: string
  /**
   * Tells the client that the limit ended the text: MAX_TOKENS in one format, length in the other.
   */
  cutOff: boolean
  promptTokens: number
  completionTokens: number
}

export interface WireProtocol {
  /**
   * The token limit is Infinity when a chat request sets none; the window check allows for that.
   */
  read(request: ServiceRequest): Conversation & { model: string; tokenLimit: number }
  /** Throws what the real services refuse. */
  check(request: ServiceRequest, apiKey: string): void
  write(request: ServiceRequest, completion: Completion): ServiceAnswer
}

export const CHAT_PATH = /^\/(?:v1|v1beta\/openai)\/chat\/completions$/u
/**
 * Both the default when a request names no limit and the highest limit it may name.
 */
const GEMINI_OUTPUT_TOKENS = 65_536
const CHARACTERS_PER_TOKEN = 4
const CHARACTERS_PER_EVENT = 24
/** No multiple of a character's length, so that pieces end inside characters. */
const BYTES_PER_PIECE = 16_381

export const geminiProtocol: WireProtocol = {
  read: ({ json, params }) => ({
    model: params.model ?? '',
    system: joinParts(json.systemInstruction),
    user: toList(json.contents).map(joinParts).join('\n'),
    tokenLimit: numberOr(toRecord(json.generationConfig).maxOutputTokens, GEMINI_OUTPUT_TOKENS),
  }),
  check(request, apiKey) {
    // A key in the query is the one compared, even if the header holds another. The header counts
    // only when the query has none.
    if ((request.url.searchParams.get('key') ?? request.headers['x-goog-api-key']) !== apiKey) {
      const message = 'API key not valid. Please pass a valid API key.'
      throw new Refusal(400, message, {
        error: { code: 400, message, status: 'INVALID_ARGUMENT', details: [{ reason: 'API_KEY_INVALID' }] },
      })
    }
    const { user, tokenLimit } = this.read(request)
    if (user === '') throw new Refusal(400, 'contents is not specified')
    if (tokenLimit > GEMINI_OUTPUT_TOKENS) throw new Refusal(400, `maxOutputTokens value of ${tokenLimit} is outside the supported range.`)
    // Searches the serialised settings, so the key is found at any depth of the schema.
    if (JSON.stringify(request.json.generationConfig ?? {}).includes('"additionalProperties"')) {
      throw new Refusal(400, 'Unknown name "additionalProperties" at generation_config.response_schema')
    }
    const declared = toList(request.json.tools).flatMap((tool) => toList(toRecord(tool).functionDeclarations))
    // All schemas go in together because their list bounds are added up: two with maxItems of 500
    // each pass alone but make 1000 together, which is over the limit of 900.
    checkGeminiSchemas([
      toRecord(request.json.generationConfig).responseSchema,
      ...declared.map((tool) => toRecord(tool).parameters ?? toRecord(tool).parametersJsonSchema),
    ])
  },
  write: (_request, { text, cutOff, promptTokens, completionTokens }) => ({
    json: {
      candidates: [{ content: { role: 'model', parts: [{ text }] }, finishReason: cutOff ? 'MAX_TOKENS' : 'STOP' }],
      usageMetadata: {
        promptTokenCount: promptTokens,
        candidatesTokenCount: completionTokens,
        totalTokenCount: promptTokens + completionTokens,
      },
    },
  }),
}

export const chatProtocol: WireProtocol = {
  read({ json }) {
    const messages = toList(json.messages).map(toRecord)
    // Messages of other roles, such as earlier answers of the assistant, are left out of the
    // conversation.
    const of = (role: string) => messages.flatMap((message) => (message.role === role ? readChatContent(message.content) : [])).join('\n')
    const tokenLimit = numberOr(json.max_completion_tokens ?? json.max_tokens, Infinity)
    return { model: toText(json.model), system: of('system'), user: of('user'), tokenLimit }
  },
  check(request, apiKey) {
    const { headers, json } = request
    if (headers.authorization !== `Bearer ${apiKey}`)
      throw new Refusal(401, `Incorrect API key provided: ${headers.authorization?.slice(7)}.`)
    const { model, system, user } = this.read(request)
    if (model === '' || user === '') throw new Refusal(400, 'You must provide a model and messages.')
    if (toRecord(json.response_format).type === 'json_object' && !/json/iu.test(system + user)) {
      throw new Refusal(400, "'messages' must contain the word 'json' in some form, to use 'response_format' of type 'json_object'.")
    }
    const tools = toList(json.tools).map((tool) => toRecord(toRecord(tool).function).parameters)
    // A Gemini model reached through the chat format still has its schema limits.
    if (model.includes('gemini')) checkGeminiSchemas([toRecord(toRecord(json.response_format).json_schema).schema, ...tools])
    // The rules from here on hold only for models whose name starts with gpt-5.
    if (!model.startsWith('gpt-5')) return
    // Leaving the setting out is refused as well; with tools it has to say "none".
    if (tools.length > 0 && json.reasoning_effort !== 'none') {
      throw new Refusal(
        400,
        `Function tools with reasoning_effort are not supported for ${model} in /v1/chat/completions. Please use /v1/responses instead.`,
      )
    }
    // The mere presence of the key is refused, whatever its value.
    if ('max_tokens' in json) {
      throw new Refusal(400, "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.")
    }
    if (numberOr(json.temperature, 1) !== 1) {
      throw new Refusal(
        400,
        "Unsupported value: 'temperature' does not support this value with this model. Only the default (1) value is supported.",
      )
    }
  },
  write({ json }, { text, cutOff, promptTokens, completionTokens }) {
    const usage = { prompt_tokens: promptTokens, completion_tokens: completionTokens, total_tokens: promptTokens + completionTokens }
    const ending = { index: 0, finish_reason: cutOff ? 'length' : 'stop' }
    if (!json.stream) return { json: { model: json.model, choices: [{ ...ending, message: { role: 'assistant', content: text } }], usage } }
    // The order matters to clients: the pieces of text, then the chunk with the finish reason,
    // then the usage if it was asked for. The usage chunk has no choices, so a reader mustn't
    // count on a first one. An empty text still gets its finish chunk.
    return eventStream([
      ...splitIntoDeltas(text).map((content) => ({ choices: [{ index: 0, delta: { content } }] })),
      { choices: [{ ...ending, delta: {} }] },
      ...(toRecord(json.stream_options).include_usage ? [{ choices: [], usage }] : []),
    ])
  },
}

/** What a request reads and what it may write share one window. Throws what most services answer when that is too small. */
export function checkWindow(window: number, read: number, tokenLimit: number): void {
  // Without a limit, room for a single token is enough: in a window of 1000, a request that reads
  // 999 passes and one that reads 1000 is refused.
  const written = Number.isFinite(tokenLimit) ? tokenLimit : 1
  if (read + written <= window) return
  const message = [
    `This model's maximum context length is ${window} tokens.`,
    `However, you requested ${read + written} tokens (${read} in the messages, ${written} in the completion).`,
    'Please reduce the length of the messages or completion.',
  ].join(' ')
  throw new Refusal(400, message, { error: { message, type: 'invalid_request_error', param: 'messages', code: 'context_length_exceeded' } })
}

export function splitIntoDeltas(text: string): string[] {
  // The s flag keeps line breaks, which the dot would otherwise skip and lose. The u flag counts
  // whole code points, so no emoji is torn in two. Fifty characters give pieces of 24, 24 and 2.
  return text.match(new RegExp(`.{1,${CHARACTERS_PER_EVENT}}`, 'gsu')) ?? []
}

/** A Chinese character takes a token of its own. */
const WIDE = /[\u0100-\uffff]/

export function countTokens(text: string): number {
  // Builds a global copy for counting. The shared pattern must stay without the g flag, since test
  // would then remember its position between the characters that cutToTokens hands it.
  const wide = text.match(new RegExp(WIDE, 'g'))?.length ?? 0
  // Only the narrow part is rounded up: 你好 followed by four Latin letters makes 2 + 1 = 3.
  return Math.ceil((text.length - wide) / CHARACTERS_PER_TOKEN) + wide
}

/** What a model has written when it meets its limit. */
export function cutToTokens(text: string, limit: number): string {
  if (countTokens(text) <= limit) return text
  let tokens = 0
  let end = 0
  // Adds a quarter for a narrow character and 1 for a wide one: a limit of 2 keeps eight Latin
  // letters. The early return above ensures that there is more text than the limit takes.
  while (tokens < limit) tokens += WIDE.test(text.charAt(end++)) ? 1 : 1 / CHARACTERS_PER_TOKEN
  return text.slice(0, end)
}

function eventStream(chunks: readonly JsonRecord[]): ServiceAnswer {
  // The opening line is a comment in the event stream format and the closing one isn't JSON, so a
  // client has to cope with both.
  const events = [': keep-alive', ...chunks.map((chunk) => `data: ${JSON.stringify(chunk)}`), 'data: [DONE]']
  const bytes = Buffer.from(events.map((event) => `${event}\n\n`).join(''))
  // Cuts by bytes alone, without regard to where an event ends: 40,000 bytes give two full pieces
  // and one of 7,238. A client must join pieces before it parses.
  const body = Array.from({ length: Math.ceil(bytes.length / BYTES_PER_PIECE) }, (_, piece) =>
    bytes.subarray(piece * BYTES_PER_PIECE, (piece + 1) * BYTES_PER_PIECE),
  )
  return { headers: { 'content-type': 'text/event-stream' }, body }
}

/** A text, or a list of parts. */
export function readChatContent(content: unknown): string {
  // A list is wrapped as parts, so that both formats share one way of joining texts.
  return toText(content) || joinParts({ parts: content })
}

export function joinParts(content: unknown): string {
  return toList(toRecord(content).parts)
    .map((part) => toText(toRecord(part).text))
    .join('\n')
}
