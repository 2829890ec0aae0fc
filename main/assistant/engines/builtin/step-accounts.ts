import type { LanguageModelUsage, ModelMessage } from 'ai'
import { toRecord } from '#schema/record-reading'
import { shortenRepeats } from '../../../production-tools'
import type { AssistantToolSet } from '../../engine-contract'
import { COMPACTION_THRESHOLD, compileContext } from './compile-context'
import { archiveModelInput, type ContextObservation, estimateContextTokens, isTokenCount, observedContextBound } from './context-size'
import { listToolsToUndo, shortenFinishedRequests } from './finished-requests'
import { type ModelLimits, stepBudget, stepCredits } from './step-budget'
import { describeBriefly, describeInside } from './tool-schemas'
import type { DescribedTool } from './with-tools'

export interface PreparedStep {
  messages: ModelMessage[]
  /** What the model is told of; it may call the others, too. */
  offered: DescribedTool[]
  outputReserve: number
  /** Books what the provider says the step took. */
  finish: (usage: LanguageModelUsage) => void
}

/** The tools of a step. */
interface Offer {
  offered: DescribedTool[]
  toolTokens: number
}

/** An estimate is up to this many times the real count. */
const MOST_OVERESTIMATED = 3

/** No step of a model is sent before it fits the window, is reserved in the run's budget and stands in the journal. */
export class StepAccounts {
  readonly #tools: AssistantToolSet
  readonly #instructions: string
  readonly #instructionTokens: number
  readonly #offers = new Map<string, Offer>()
  #observed: (ContextObservation & { model: string; toolTokens: number }) | undefined
  #request = { id: '', firstStep: 0 }

  constructor(tools: AssistantToolSet, instructions: string) {
    this.#tools = tools
    this.#instructions = instructions
    this.#instructionTokens = estimateContextTokens(instructions)
  }

  prepare(given: ModelMessage[], model: string, limits: ModelLimits): PreparedStep {
    const startedAt = Date.now()
    const { harness, discovery } = this.#tools
    const { journal, state } = harness
    const { pricing } = limits
    harness.assertRunning()
    const { outputReserve, inputBudget } = stepBudget(limits)
    const isFirst = this.#beginStep()
    const history = isFirst ? shortenFinishedRequests(given, journal) : given
    if (isFirst) discovery.activate(listToolsToUndo(history))
    const boundWith = (offer: Offer) => (list: ModelMessage[]) =>
      observedContextBound(list, this.#instructionTokens + offer.toolTokens + 32, this.#anchor(model, offer))
    const offer = this.#offerWithin(COMPACTION_THRESHOLD * inputBudget, (candidate) => boundWith(candidate)(history).tokens)
    const bound = boundWith(offer)
    const { messages, tokens, compacted } = compileContext(history, inputBudget, journal, (list) => bound(list).tokens)
    if (tokens > inputBudget) throw new Error('AGENT_MODEL_CONTEXT_LIMIT')

    const reservation = harness.reserveText(tokens + outputReserve, stepCredits(pricing, tokens, outputReserve))
    const input = { messages: messages.map(archiveModelInput), instructions: this.#instructions, tools: offer.offered }
    const measures = { estimatedTokens: tokens, inputBudget, toolSetVersion: discovery.version }
    journal.append('model.prepared', {
      ...measures,
      requestId: harness.run().requestId,
      reservation,
      inputId: harness.archiveStepInput(input),
      model,
      activeTools: offer.offered.map(({ name }) => name),
      outputReserve,
      pricingVersion: pricing?.pricing_version,
    })
    state.contextMetrics = {
      ...measures,
      windowSource: (limits.contextWindow ?? pricing?.context_window) ? 'catalog' : 'estimated',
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
    return { messages, offered: offer.offered, outputReserve, finish }
  }

  /** Whether it is the first one of a request, which begins with the tools that the one before has used. */
  #beginStep(): boolean {
    const { harness, discovery } = this.#tools
    discovery.step += 1
    const { requestId } = harness.run()
    if (requestId === this.#request.id) return false
    discovery.beginRequest(this.#request.firstStep)
    this.#request = { id: requestId, firstStep: discovery.step }
    return true
  }

  /** Where there is little room, the tools that have been unused for longest are described no more. Each can still be called. */
  #offerWithin(room: number, measure: (offer: Offer) => number): Offer {
    const { discovery } = this.#tools
    let offer = this.#offer()
    let isTooLong = measure(offer) >= room
    for (let step = 1; step < Math.max(discovery.step, 2) && isTooLong; step++) {
      discovery.dropUnused(step)
      const shorter = this.#offer()
      // Each measurement reads the whole history.
      if (shorter !== offer) isTooLong = measure(shorter) >= room
      offer = shorter
    }
    return offer
  }

  /** The estimate is several times the real count, so falling back on it would end a long conversation at its next request. */
  #anchor(model: string, { toolTokens }: Offer): ContextObservation | undefined {
    const observed = this.#observed
    if (observed?.model !== model) return undefined
    const change = toolTokens - observed.toolTokens
    const changedTokens = Math.ceil(change > 0 ? change : change / MOST_OVERESTIMATED)
    return { messages: observed.messages, inputTokens: observed.inputTokens + changedTokens }
  }

  #offer(): Offer {
    const names = this.#tools.discovery.names()
    const key = JSON.stringify(names)
    const known = this.#offers.get(key)
    if (known) return known
    const tools = this.#tools.definitions.filter(({ name }) => names.includes(name))
    const schemas = shortenRepeats(new Map(tools.map(({ name, inputSchema }) => [name, describeBriefly(name, toRecord(inputSchema))])))
    const offered = tools.map(({ name, description }) => ({
      type: 'function' as const,
      name,
      description: describeInside(name, description),
      inputSchema: schemas.get(name)!,
    }))
    const offer = { offered, toolTokens: estimateContextTokens(offered) }
    this.#offers.set(key, offer)
    return offer
  }
}
