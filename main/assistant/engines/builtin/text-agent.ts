import {
  type JSONSchema7,
  type JSONValue,
  jsonSchema,
  type LanguageModel,
  type ModelMessage,
  streamText,
  type TextStreamPart,
  type ToolSet,
  tool,
} from 'ai'
import { withCause } from '../../agent-error'
import type { AgentConnectOptions, AgentSession, AssistantMediaPart, AssistantToolSet } from '../../engine-contract'
import { ModelStep } from '../../tools/model-step'
import { defaultMediaTokens } from './context-size'
import { builtinErrorCode } from './model-errors'
import { toModelResult } from './model-results'
import { earlierMessages, readSavedHistory, REFUSED } from './saved-history'
import { StepAccounts } from './step-accounts'
import type { ModelLimits } from './step-budget'
import { readJsonTexts } from './tool-schemas'
import { withTools } from './with-tools'

export interface LoadedModel extends ModelLimits {
  model: Exclude<LanguageModel, string>
}

/** Called at the start of every turn, so that changed settings reach an open conversation. */
export type ModelLoader = (signal: AbortSignal) => Promise<LoadedModel>

export type TextAgentOptions = Pick<AgentConnectOptions, 'instructions' | 'onEvent'>

interface Turn {
  loaded: LoadedModel
  signal: AbortSignal
  startedAt: number
  hasAnswered: boolean
}

/** With the same messages the next request would fail, too. */
const REFUSALS = new Set(['AGENT_MODEL_CONTEXT_LIMIT', 'AGENT_CLOUD_REQUEST_TOO_LARGE', 'AGENT_INPUT_UNSUPPORTED', 'AGENT_MODEL_FAILED'])

/** The run's budget usually ends a turn long before. */
const ASSISTANT_TURN_MAX_STEPS = 200

const DELTA_KINDS: Partial<Record<TextStreamPart<ToolSet>['type'], string>> = {
  'text-delta': 'text',
  'reasoning-delta': 'reasoning',
  'tool-input-start': 'tool_input',
}

/** Runs a conversation on a language model: step after step, for as long as the model asks for tools. */
export function connectTextAgent(tools: AssistantToolSet, options: TextAgentOptions, loadModel: ModelLoader): AgentSession {
  const { harness } = tools
  const accounts = new StepAccounts(tools, options.instructions)
  let calls = new ModelStep()
  const modelTools = toModelTools(tools, () => calls)
  // The library's own messages, kept as they came: they hold the signatures that some models demand back with their calls.
  let history: ModelMessage[] = readSavedHistory(harness.journal, earlierMessages(harness.state)) ?? []

  /** Whether the model has called tools, and so wants another step. */
  async function runStep(turn: Turn, step: number): Promise<boolean> {
    const startedAt = Date.now()
    const { model } = turn.loaded
    const { messages, offered, outputReserve, finish } = accounts.prepare(history, model.modelId, turn.loaded)
    history = messages
    calls = new ModelStep()
    const result = streamText({
      // The library refuses calls of tools that it isn't to offer, and models know those from the guide and the history.
      model: withTools(model, () => offered),
      system: options.instructions,
      messages,
      tools: modelTools,
      // Called for what is no JSON, or names no tool. The library tells the model so.
      async experimental_repairToolCall({ toolCall }) {
        calls.add(toolCall.toolName)
        return null
      },
      maxOutputTokens: outputReserve,
      abortSignal: turn.signal,
      // A second attempt could be charged without a reservation.
      maxRetries: 0,
      // The library would log the provider's answer with the whole request.
      onError: () => {},
    })
    const seenKinds = new Set<string>()
    for await (const part of result.fullStream) {
      turn.signal.throwIfAborted()
      const kind = DELTA_KINDS[part.type]
      if (kind && !seenKinds.has(kind)) {
        seenKinds.add(kind)
        harness.recordTiming('model.first_delta', { step, kind, milliseconds: Date.now() - startedAt })
        if (kind === 'text') beginText(turn)
      }
      if (part.type === 'error') throw part.error
      if (part.type === 'finish-step') finish(part.usage)
      if (part.type === 'reasoning-delta') options.onEvent({ type: 'status', phase: 'thinking' })
      if (part.type === 'text-delta') options.onEvent({ type: 'text', text: part.text })
      if (part.type === 'tool-call') options.onEvent({ type: 'activity', text: part.toolName })
    }
    turn.signal.throwIfAborted()
    harness.recordTiming('model.step_finished', { step, milliseconds: Date.now() - startedAt })
    const [response, finishReason, toldReason] = await Promise.all([result.response, result.finishReason, result.rawFinishReason])
    history = [...messages, ...response.messages]
    if (finishReason === 'length') throw new Error('AGENT_OUTPUT_LIMIT')
    if (finishReason === 'content-filter' || finishReason === 'error') throw new Error('AGENT_MODEL_FAILED')
    // A relay that loses the provider can end the stream as if all had been said.
    if (toldReason === undefined) throw new Error('AGENT_MODEL_NETWORK_FAILED')
    return response.messages.at(-1)?.role === 'tool'
  }

  function beginText(turn: Turn): void {
    // What the model says after its tools would otherwise run on from what it said before them.
    if (turn.hasAnswered) options.onEvent({ type: 'text', text: '\n\n' })
    else harness.recordTiming('model.first_text', { milliseconds: Date.now() - turn.startedAt })
    turn.hasAnswered = true
  }

  async function runTurn(message: ModelMessage, signal: AbortSignal): Promise<void> {
    const startedAt = Date.now()
    const turn = { loaded: await loadModel(signal), signal, startedAt, hasAnswered: false }
    signal.throwIfAborted()
    harness.recordTiming('model.route_ready', { milliseconds: Date.now() - startedAt })
    history = [...history, message]
    for (let step = 1; await runStep(turn, step); step++) {
      if (step >= ASSISTANT_TURN_MAX_STEPS) throw new Error('AGENT_TURN_LIMIT')
    }
  }

  return {
    async send(prompt, signal, media = []) {
      const failed = new AbortController()
      const before = history
      try {
        await runTurn(toUserMessage(prompt, media), AbortSignal.any([signal, failed.signal]))
      } catch (error) {
        // An answer that nobody reads any more must not go on to call tools.
        failed.abort()
        history = before
        signal.throwIfAborted()
        const code = builtinErrorCode(error)
        if (REFUSALS.has(code)) harness.recordTiming(REFUSED, { code })
        throw new Error(code)
      }
    },
    close() {
      history = []
    },
  }
}

function toModelTools(tools: AssistantToolSet, step: () => ModelStep): ToolSet {
  return Object.fromEntries(
    tools.definitions.map(({ name, description, inputSchema }) => [
      name,
      tool({
        description,
        inputSchema: jsonSchema(inputSchema as JSONSchema7),
        execute(args, { abortSignal }) {
          abortSignal?.throwIfAborted()
          return tools.call(name, readJsonTexts(args, inputSchema), step()).catch(explainRefusal)
        },
        toModelOutput: ({ input, output }) => ({ type: 'json', value: toModelResult(output, { tool: name, input }) as JSONValue }),
      }),
    ]),
  )
}

/** The model can only mend its call when it learns what was wrong with it. */
function explainRefusal(error: unknown): never {
  throw withCause(error)
}

function toUserMessage(text: string, media: readonly AssistantMediaPart[]): ModelMessage {
  if (media.length === 0) return { role: 'user', content: text }
  const files = media.map(({ data, mediaType, source, estimatedTokens = defaultMediaTokens(mediaType) }) => ({
    type: 'file' as const,
    data,
    mediaType,
    providerOptions: { tovan: { source, estimatedTokens } },
  }))
  return { role: 'user', content: [{ type: 'text', text }, ...files] }
}
