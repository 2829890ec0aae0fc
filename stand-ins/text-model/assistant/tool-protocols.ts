/*
 * Translates between two wire formats for tool calls and the assistant's own view and step.
 * Reading finds the user's latest message, splits the conversation there and collects the tool
 * results that came after it; writing turns a step into events, text first and calls after. The
 * signature sent with a step's first call has to come back with the history, or the next read
 * refuses the request. Measuring and event streaming are shared by both formats.
 */
import { randomUUID } from 'node:crypto'
import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { Refusal, type ServiceAnswer, type ServiceRequest } from '../../loopback-service'
import { countTokens, joinParts, readChatContent, splitIntoDeltas } from '../wire-protocols'
import type { AssistantStep, AssistantView } from './scripted-assistant'

export interface StepUsage {
  input: number
  output: number
}

/** A streamed conversation with tools. */
export interface ToolProtocol {
  /** Throws what the real services refuse. */
  read(request: ServiceRequest): AssistantView
  /**
   * The order is the order of sending.
   */
  events(step: AssistantStep, usage: StepUsage, request: ServiceRequest): JsonRecord[]
}

const MEDIA_TOKENS = 1000
/**
 * The same for every call, so a reader can check it without remembering what was sent.
 */
const SIGNATURE = 'c3RhbmQtaW4='

export const geminiToolProtocol: ToolProtocol = {
  read({ json }) {
    const contents = toList(json.contents).map(toRecord)
    const partsOf = (content: unknown) => toList(toRecord(content).parts).map(toRecord)
    for (const content of contents) {
      // Looks at the first call of a content only, matching events, which signs only the first:
      // three calls in one step carry one signature.
      const call = partsOf(content).find((part) => part.functionCall)
      if (call && call.thoughtSignature !== SIGNATURE) throw new Refusal(400, 'Function call is missing a thought_signature.')
    }
    // Tool results can also come in user contents. Those have no text, so they are passed over,
    // and the request stays the same through all steps of a turn.
    const asked = contents.findLastIndex((content) => content.role === 'user' && joinParts(content).trim() !== '')
    const responses = contents.slice(asked).flatMap((content) => partsOf(content).filter((part) => part.functionResponse))
    return {
      instructions: joinParts(json.systemInstruction),
      request: joinParts(contents[asked]),
      conversation: contents.slice(0, asked).map(joinParts).join('\n'),
      mediaCount: partsOf(contents[asked]).filter((part) => part.inlineData).length,
      results: responses.map(({ functionResponse }) => {
        const { name, response } = toRecord(functionResponse)
        return { name: toText(name), value: readResult(toRecord(response).content) }
      }),
      tools: toList(toRecord(toList(json.tools)[0]).functionDeclarations).map((tool) => toText(toRecord(tool).name)),
    }
  },
  // All calls travel in the closing event, together with the finish reason and usage. Its parts
  // are empty when the step has no calls.
  events({ text = '', calls = [], cutOff }, { input, output }) {
    const called = calls.map(({ name, args = {} }, index) => ({
      functionCall: { name, args },
      ...(index === 0 && { thoughtSignature: SIGNATURE }),
    }))
    return [
      ...splitIntoDeltas(text).map((delta) => ({ candidates: [{ content: { role: 'model', parts: [{ text: delta }] } }] })),
      {
        candidates: [{ content: { role: 'model', parts: called }, finishReason: cutOff ? 'MAX_TOKENS' : 'STOP' }],
        usageMetadata: { promptTokenCount: input, candidatesTokenCount: output, totalTokenCount: input + output },
      },
    ]
  },
}

export const chatToolProtocol: ToolProtocol = {
  read(request) {
    const messages = toList(request.json.messages).map(toRecord)
    const callsOf = (message: JsonRecord) => toList(message.tool_calls).map(toRecord)
    // The signature is demanded only under Gemini's path, where it sits in extra_content; other
    // chat requests go without.
    if (isGemini(request) && messages.some((message) => callsOf(message)[0] && !callsOf(message)[0]?.extra_content)) {
      throw new Refusal(400, 'Function call is missing a thought_signature.')
    }
    // Tool results have a role of their own here, so the last user message needs no test for text.
    const asked = messages.findLastIndex(({ role }) => role === 'user')
    const results = messages.slice(asked).flatMap((message) =>
      callsOf(message).map((call) => {
        // Matched by id, not by place, so results may arrive in another order than the calls. One
        // call without a result refuses the whole request.
        const answer = messages.find(({ tool_call_id: id }) => id === call.id)
        if (!answer) throw new Refusal(400, "An assistant message with 'tool_calls' must be followed by tool messages.")
        return { name: toText(toRecord(call.function).name), value: readResult(answer.content) }
      }),
    )
    return {
      instructions: readChatContent(messages.find(({ role }) => role === 'system')?.content),
      request: readChatContent(messages[asked]?.content),
      conversation: messages
        .slice(0, asked)
        .filter(({ role }) => role !== 'system')
        .map(({ content }) => readChatContent(content))
        .join('\n'),
      mediaCount: toList(messages[asked]?.content).filter((part) => toRecord(part).type !== 'text').length,
      results,
      tools: toList(request.json.tools).map((tool) => toText(toRecord(toRecord(tool).function).name)),
    }
  },
  events({ text = '', calls = [], cutOff }, { input, output }, request) {
    const called = calls.map(({ name, args = {} }, index) => ({
      index,
      id: `call_${randomUUID()}`,
      type: 'function',
      function: { name, arguments: JSON.stringify(args) },
      ...(index === 0 && isGemini(request) && { extra_content: { google: { thought_signature: SIGNATURE } } }),
    }))
    const deltas = [...splitIntoDeltas(text).map((content) => ({ content })), ...called.map((call) => ({ tool_calls: [call] }))]
    // Being cut off outranks calls: a step with both ends in "length".
    const ending = { index: 0, finish_reason: cutOff ? 'length' : calls.length > 0 ? 'tool_calls' : 'stop' }
    const usage = { prompt_tokens: input, completion_tokens: output, total_tokens: input + output }
    // Unstreamed, the text, calls and usage make one event, which the route sends as plain JSON.
    if (!request.json.stream) return [{ choices: [{ ...ending, message: { content: text, tool_calls: called } }], usage }]
    return [
      ...deltas.map((delta) => ({ choices: [{ index: 0, delta }] })),
      { choices: [{ ...ending, delta: {} }] },
      ...(toRecord(request.json.stream_options).include_usage ? [{ choices: [], usage }] : []),
    ]
  },
}

/** A picture or a sound costs the same whatever its bytes. */
export function measureStep({ json }: ServiceRequest, { text = '', calls = [] }: AssistantStep): StepUsage {
  let media = 0
  // Swaps each medium for a small running number, so its data isn't counted as text. Two pictures
  // add 2000 tokens, whatever their size.
  const input = JSON.stringify(json, (key, value: unknown) => (/^(inlineData|image_url|input_audio)$/.test(key) ? ++media : value))
  return { input: countTokens(input) + media * MEDIA_TOKENS, output: countTokens(text + JSON.stringify(calls)) }
}

/**
 * Each event is a separate piece of the body, ended by the blank line that server-sent events
 * require.
 */
export function streamEvents(events: readonly JsonRecord[], pauseMs?: number): ServiceAnswer {
  return { headers: { 'content-type': 'text/event-stream' }, body: events.map((event) => `data: ${JSON.stringify(event)}\n\n`), pauseMs }
}

const isGemini = ({ url }: ServiceRequest) => url.pathname.startsWith('/v1beta/')

/** What a tool has answered, out of its envelopes; the message when the call was refused. */
function readResult(content: unknown): unknown {
  const result = parseIfJson(content)
  // Unwraps twice: a result whose first content text is {"a":1} gives that object. Without such a
  // text, the outer value is returned.
  return parseIfJson(toRecord(toList(toRecord(result).content)[0]).text) ?? result
}

/**
 * Text that isn't JSON comes back unchanged, while "12" becomes the number 12.
 */
function parseIfJson(value: unknown): unknown {
  try {
    return typeof value === 'string' ? JSON.parse(value) : value
  } catch {
    return value
  }
}
