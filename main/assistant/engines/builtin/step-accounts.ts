import type { LanguageModelUsage, ModelMessage } from 'ai'
import type { AssistantToolSet, ToolDefinition } from '../../engine-contract'
import { compileContext } from './compile-context'
import { archiveModelInput, type ContextObservation, estimateContextTokens, isTokenCount, observedContextBound } from './context-size'
import { type ModelLimits, stepBudget, stepCredits } from './step-budget'

export interface PreparedStep {
  messages: ModelMessage[]
  activeTools: string[]
  outputReserve: number
  /** Books what the provider says the step took. */
  finish: (usage: LanguageModelUsage) => void
}

/** The tools of a step. */
interface Offer {
  definitions: Pick<ToolDefinition, 'name' | 'description' | 'inputSchema'>[]
  toolTokens: number
}

/** The tools are described in English and JSON, of which a token holds three bytes or more. */
const TOOL_BYTES_PER_TOKEN = 2

/** No step of a model is sent before it fits the window, is reserved in the run's budget and stands in the journal. */
export class StepAccounts {
  readonly #tools: AssistantToolSet
  readonly #instructions: string
  readonly #instructionTokens: number
  readonly #offers = new Map<string, Offer>()
  #observed: (ContextObservation & { model: string; toolTokens: number }) | undefined

  constructor(tools: AssistantToolSet, instructions: string) {
    this.#tools = tools
    this.#instructions = instructions
    this.#instructionTokens = estimateContextTokens(instructions)
  }

  prepare(history: ModelMessage[], model: string, limits: ModelLimits): PreparedStep {
    const startedAt = Date.now()
    const { harness, discovery } = this.#tools
    const { journal, state } = harness
    const { pricing } = limits
    harness.assertRunning()
    const { outputReserve, inputBudget } = stepBudget(limits)
    const activeTools = discovery.names()
    const offer = this.#offer(activeTools)
    const anchor = this.#anchor(model, offer)
    const bound = (list: ModelMessage[]) => observedContextBound(list, this.#instructionTokens + offer.toolTokens + 32, anchor)
    const { messages, tokens, compacted } = compileContext(history, inputBudget, journal, (list) => bound(list).tokens)
    if (tokens > inputBudget) throw new Error('AGENT_MODEL_CONTEXT_LIMIT')

    const reservation = harness.reserveText(tokens + outputReserve, stepCredits(pricing, tokens, outputReserve))
    const input = { messages: messages.map(archiveModelInput), instructions: this.#instructions, tools: offer.definitions }
    const measures = { estimatedTokens: tokens, inputBudget, toolSetVersion: discovery.version }
    journal.append('model.prepared', {
      ...measures,
      requestId: harness.run().requestId,
      reservation,
      inputId: harness.archiveStepInput(input),
      model,
      activeTools,
      outputReserve,
      pricingVersion: pricing?.pricing_version,
    })
    state.contextMetrics = {
      ...measures,
      windowSource: pricing?.context_window ? 'catalog' : 'estimated',
      estimateSource: bound(messages).source,
      preparationMs: Date.now() - startedAt,
      compactions: (state.contextMetrics?.compactions ?? 0) + Number(compacted),
      composition: {
        instructions: this.#instructionTokens,
        tools: offer.toolTokens,
        history: estimateContextTokens(messages),
        outputReserve,
      },
    }
    harness.checkpointContext()

    const finish = ({ inputTokens, totalTokens }: LanguageModelUsage) => {
      if (isTokenCount(inputTokens) && state.contextMetrics) {
        this.#observed = { messages, inputTokens, model, toolTokens: offer.toolTokens }
        state.contextMetrics = { ...state.contextMetrics, actualInputTokens: inputTokens, inputEstimateRatio: inputTokens / tokens }
      }
      if (!isTokenCount(totalTokens)) return
      journal.append('model.usage', { reservation, tokens: totalTokens })
      // The cloud's own billing record settles a priced step.
      if (!pricing) harness.settleText(reservation, totalTokens, 0)
    }
    return { messages, activeTools, outputReserve, finish }
  }

  /**
   * The estimate is several times the real count, so falling back on it would end a long conversation at its next request or its
   * next new tool. Tools are only ever added: the last count and their estimate still bound the input.
   */
  #anchor(model: string, { toolTokens }: Offer): ContextObservation | undefined {
    const observed = this.#observed
    if (observed?.model !== model) return undefined
    const addedTokens = Math.ceil(Math.max(0, toolTokens - observed.toolTokens) / TOOL_BYTES_PER_TOKEN)
    return { messages: observed.messages, inputTokens: observed.inputTokens + addedTokens }
  }

  #offer(names: string[]): Offer {
    const key = JSON.stringify(names)
    const known = this.#offers.get(key)
    if (known) return known
    const definitions = this.#tools.definitions
      .filter(({ name }) => names.includes(name))
      .map(({ name, description, inputSchema }) => ({ name, description, inputSchema }))
    const offer = { definitions, toolTokens: estimateContextTokens(definitions) }
    this.#offers.set(key, offer)
    return offer
  }
}
