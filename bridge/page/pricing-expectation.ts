/*
 * Wraps a send function so that priced requests carry the pricing versions of the last account
 * that was answered. The closure keeps them, so account and priced requests have to pass through
 * the same wrapper.
 */
import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import { cloudPricingVersions } from '#schema/generation/credit-pricing'

type Send = (request: string, args: unknown[]) => Promise<unknown>

type PricingVersions = Record<string, string>

const ACCOUNT_REQUEST = 'capabilities.getCloudGenerationAccount'

const PRICED_REQUESTS = new Set([
  'capabilities.generateImage',
  'capabilities.generateVideo',
  'capabilities.generateScript',
  'capabilities.optimizeVideoPrompt',
  'capabilities.analyzeScriptSpreadsheetColumns',
])

/** Tells the main process with every request that may cost credits which prices the interface has shown. */
export function withPricingExpectation(send: Send): Send {
  let shown: PricingVersions | undefined
  return async (request, args) => {
    const result = await send(request, PRICED_REQUESTS.has(request) ? expectPricing(args, shown) : args)
    // Reached only after a successful answer: a failed account request leaves the earlier versions
    // in place.
    if (request === ACCOUNT_REQUEST) shown = cloudPricingVersions(result as CloudGenerationAccount)
    return result
  }
}

function expectPricing(args: unknown[], shown: PricingVersions | undefined): unknown[] {
  const [input, ...others] = args as [{ cloudPricingVersions?: PricingVersions } | undefined, ...unknown[]]
  // An empty record from the caller counts as given and is kept, since `{}` is truthy.
  if (!shown || !input || input.cloudPricingVersions) return args
  return [{ ...input, cloudPricingVersions: { ...shown } }, ...others]
}
