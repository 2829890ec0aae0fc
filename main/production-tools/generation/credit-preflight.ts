import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import { applyCloudDiscount, cloudOriginalCredits, priceAt } from '#schema/generation/credit-pricing'
import { DEFAULT_KIE_IMAGE_RESOLUTION } from '#schema/generation/resolutions'
import type { LocalGenerationTask } from '#schema/records/generation-task'
import type { ProductionServices } from '../production-services'
import { resolveCloudImageModelForRequest } from './model-choice'
import type { PreparedImageGeneration } from './prepare-image'
import type { PreparedVideoGeneration } from './prepare-video'

export interface CloudBatchPreflight {
  itemCount: number
  requiredCredits: number
  balanceCredits: number
  sufficient: true
  pricingFetchedAt: string
}

type PriceOf = (account: CloudGenerationAccount) => unknown

const providerCreditFailurePattern = /\[PROVIDER_QUOTA_EXHAUSTED]|pre-?authori[sz]|预扣|预授权/i

/** Null when no item runs in the cloud. Fails unless the balance covers them all. */
export function preflightImageGenerationBatch(services: ProductionServices, items: readonly PreparedImageGeneration[]) {
  const prices = items.flatMap(
    ({ input: { generationMode, cloudModelId: modelId, resolution = DEFAULT_KIE_IMAGE_RESOLUTION, targetKind } }): PriceOf[] =>
      generationMode === 'cloud' ? [(account) => imageCredits(account, modelId, resolution, targetKind)] : [],
  )
  return preflightCloudBatch(services, 'image', prices)
}

/** A video's price is the one that it was prepared with, and will be submitted with. */
export function preflightVideoGenerationBatch(services: ProductionServices, items: readonly PreparedVideoGeneration[]) {
  const prices = items.filter(({ generationMode }) => generationMode === 'cloud').map((item) => () => item.generationSource?.maxCredits)
  return preflightCloudBatch(services, 'video', prices)
}

async function preflightCloudBatch(
  services: ProductionServices,
  kind: 'image' | 'video',
  prices: PriceOf[],
): Promise<CloudBatchPreflight | null> {
  if (prices.length === 0) return null
  assertCloudProviderCreditCircuitClosed(services.generationTasks.list({ kind, limit: 200 }), kind)
  const account = await services.capabilityService.getCloudGenerationAccount()
  const { balanceCredits } = account
  const unavailable = (what: string) => new Error(`[MCP_BATCH_CREDIT_PREFLIGHT_UNAVAILABLE] ${what}; no tasks were queued.`)
  if (balanceCredits === null || !Number.isFinite(balanceCredits)) throw unavailable('Cloud balance is unavailable')
  const credits = prices.map((priceOf) => priceOf(account))
  if (!credits.every(isPrice)) throw unavailable('Cloud pricing is unavailable for one or more batch items')
  const requiredCredits = credits.reduce((sum, price) => sum + price, 0)
  if (balanceCredits < requiredCredits) {
    throw new Error(
      `[MCP_BATCH_INSUFFICIENT_CREDITS] Cloud batch requires an estimated ${requiredCredits} credits, but the current balance is ${balanceCredits}; no tasks were queued.`,
    )
  }
  return { itemCount: prices.length, requiredCredits, balanceCredits, sufficient: true, pricingFetchedAt: account.fetchedAt }
}

function imageCredits(account: CloudGenerationAccount, modelId: string | undefined, resolution: string, targetKind: string | undefined) {
  const model = resolveCloudImageModelForRequest(account, { modelId, resolution, targetKind })
  if (!model) return priceAt(account.imageCreditsByResolution, resolution)
  const listPrice = cloudOriginalCredits(model, resolution)
  if (listPrice !== undefined) return applyCloudDiscount(listPrice, model)
  return priceAt(model.pricing.creditsByResolution, resolution) ?? model.pricing.creditsPerCall
}

/** After the cloud's provider ran out of credit, whole batches wait until a single generation has shown that it is back. */
function assertCloudProviderCreditCircuitClosed(tasks: readonly LocalGenerationTask[], kind: string): void {
  const lastEnd = (isOfKind: (task: LocalGenerationTask) => boolean) =>
    Math.max(
      ...tasks
        .filter((task) => task.input.generationMode === 'cloud' && isOfKind(task))
        .map((task) => Date.parse(task.completedAt ?? task.updatedAt)),
    )
  const refusedAt = lastEnd(({ status, error }) => status === 'failed' && providerCreditFailurePattern.test(error ?? ''))
  if (refusedAt === -Infinity || lastEnd(({ status }) => status === 'completed') > refusedAt) return
  throw new Error(
    `[MCP_BATCH_PROVIDER_CREDIT_BLOCKED] A recent cloud ${kind} generation failed provider credit preauthorization. After topping up the provider, submit one single cloud ${kind} generation successfully to close the circuit; no batch tasks were queued.`,
  )
}

const isPrice = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0
