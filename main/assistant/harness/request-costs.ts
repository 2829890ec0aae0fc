import { cutText, numberOr, readString, toRecord } from '#schema/record-reading'
import { MAX_REPAIR_PASSES } from '#schema/records/assistant-budget'
import type { AssistantUsage } from '#schema/records/assistant-journal'
import { hasNeverStarted, type LocalGenerationTask } from '#schema/records/generation-task'
import type { AssistantJournal } from '../../db'
import type { LocalStore } from '../../store'
import { paidTextTools } from '../tools/tool-kinds'
import type { StudioHarness } from './studio-harness'

/** What was ordered of one model. */
interface GenerationCost {
  kind: LocalGenerationTask['kind']
  model: string | undefined
  count: number
  /** Of all clips together. */
  seconds?: number
  withoutResult?: number
  creditsAtMost?: number
}

/** So many of the latest requests are told one by one. */
const LISTED = 10
const REQUEST_LENGTH = 80

/** For "What did that cost?": whatever the studio truly knows. Nobody tells it the providers' prices. */
export function describeCosts(harness: StudioHarness, store: LocalStore) {
  const { journal, state } = harness
  const asked = new Map(state.messages.flatMap(({ id, role, requestId = id, text }) => (role === 'user' ? [[requestId, text]] : [])))
  asked.delete(harness.run().requestId)
  const requests = [...asked].map(([id, text]) => ({ text, ...readSpending(journal, store, id) }))
  const latest = requests.slice(-LISTED)
  return {
    earlierRequests: latest.map(({ text, ...spent }) => ({
      request: cutText(text.trim().split('\n')[0] ?? '', REQUEST_LENGTH),
      ...addUp([spent]),
    })),
    ...(requests.length > 1 && { allTogether: addUp(requests) }),
    unknown:
      "Prices in money, and whether a provider charged for what came to no result: the provider's bill tells. The exact credits stand in the account's credit history.",
  }
}

function readSpending(journal: AssistantJournal, store: LocalStore, requestId: string) {
  const passes = Array.from({ length: MAX_REPAIR_PASSES }, (_, pass) => `${requestId}:repair:${pass + 1}`)
  const operations = [requestId, ...passes].flatMap((id) => journal.operations(id))
  return {
    usage: journal.usage(requestId),
    texts: operations.filter(({ tool, status }) => paidTextTools.has(tool) && status === 'returned'),
    tasks: operations.flatMap(({ id }) => store.tasks.getGenerationOperationTasks(id)).filter((task) => !hasNeverStarted(task)),
  }
}

function addUp(spent: readonly ReturnType<typeof readSpending>[]) {
  const sum = (amountOf: (usage: AssistantUsage) => number) => spent.reduce((total, { usage }) => total + amountOf(usage), 0)
  const assistantCredits = sum(({ cloudCredits }) => cloudCredits)
  const paidTexts = spent.flatMap(({ texts }) => texts.map(({ tool }) => tool))
  const generations = new Map<string, GenerationCost>()
  for (const task of spent.flatMap(({ tasks }) => tasks)) {
    const { kind, input, result } = task
    const model = readString(result, 'model') ?? readString(input, 'cloudModelId', 'model', 'modelId')
    const key = `${kind} ${model}`
    generations.set(key, withTask(generations.get(key) ?? { kind, model, count: 0 }, task))
  }
  return {
    assistantTokens: sum(({ tokens }) => tokens),
    ...(assistantCredits > 0 && { assistantCredits }),
    ...(paidTexts.length > 0 && { paidTexts }),
    ...(generations.size > 0 && { generations: [...generations.values()] }),
  }
}

function withTask(cost: GenerationCost, { kind, status, input, result }: LocalGenerationTask): GenerationCost {
  const { seconds = 0, withoutResult = 0, creditsAtMost = 0 } = cost
  const { maxCredits } = toRecord(input.generationSource)
  return {
    ...cost,
    count: cost.count + 1,
    ...(kind === 'video' && { seconds: seconds + Math.round(numberOr(result?.durationSeconds ?? input.durationSeconds, 0)) }),
    ...((status === 'failed' || status === 'canceled') && { withoutResult: withoutResult + 1 }),
    ...(typeof maxCredits === 'number' && { creditsAtMost: creditsAtMost + maxCredits }),
  }
}
