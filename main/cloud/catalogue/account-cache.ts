import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import { cloudPricingVersions } from '#schema/generation/credit-pricing'
import type { JsonRecord } from '#schema/record-reading'
import type { CloudGenerationClient } from '../api/cloud-generation-client'
import { isTransientCloudHttpError } from '../api/cloud-generation-error'
import { cloudCredentialKey } from '../cloud-config'
import { readCloudAccount } from './read-catalogue'

const COMPLETE_KEPT_MS = 60_000
const INCOMPLETE_KEPT_MS = 10_000
const MAX_RETRIES = 5

/** The balance, models and prices of whoever is signed in. Nothing of one credential is ever given for another. */
export class CloudAccountCache {
  #last: { key: string; account: CloudGenerationAccount; expiresAt: number } | undefined
  #request: { key: string; account: Promise<CloudGenerationAccount> } | undefined

  async get(client: CloudGenerationClient, forceRefresh: boolean): Promise<CloudGenerationAccount> {
    if (forceRefresh) {
      await this.#request?.account.catch(() => {})
      this.invalidate()
    }
    const key = cloudCredentialKey(client.config)
    if (this.#last?.key === key && this.#last.expiresAt > Date.now()) return this.#last.account
    if (this.#request?.key === key) return this.#request.account
    const request = { key, account: fetchAccountInfo(client) }
    this.#request = request
    try {
      const account = await request.account
      this.#last = { key, account, expiresAt: Date.now() + (isComplete(account) ? COMPLETE_KEPT_MS : INCOMPLETE_KEPT_MS) }
      return account
    } finally {
      if (this.#request === request) this.#request = undefined
    }
  }

  /** The balance has changed, or a price. The versions that were shown stay known. */
  invalidate(): void {
    if (this.#last) this.#last.expiresAt = 0
  }

  displayedVersions(credentialKey: string): Record<string, string> | undefined {
    return this.#last?.key === credentialKey ? cloudPricingVersions(this.#last.account) : undefined
  }
}

async function fetchAccountInfo(client: CloudGenerationClient): Promise<CloudGenerationAccount> {
  const [capabilities, balance] = await Promise.all([
    readOptional(client, 'Cloud capabilities request', '/v1/capabilities'),
    readOptional(client, 'Cloud billing balance request', '/v1/billing/balance?include_recent_transactions=false', 10_000),
  ])
  return readCloudAccount(capabilities, balance, client.config)
}

/** A busy service shows an account without balance or models, and no failure. */
async function readOptional(client: CloudGenerationClient, operationName: string, path: string, timeoutMs?: number): Promise<JsonRecord> {
  try {
    return await client.requestWithTransientRetry(operationName, () => client.requestJson('GET', path, undefined, timeoutMs), MAX_RETRIES)
  } catch (error) {
    if (!isTransientCloudHttpError(error)) throw error
    console.warn('[TovanStudio][cloud] account-resource-temporarily-unavailable', { operationName, httpStatus: error.httpStatus })
    return {}
  }
}

function isComplete(account: CloudGenerationAccount): boolean {
  return (
    account.balanceCredits !== null &&
    Object.keys(account.imageCreditsByResolution).length > 0 &&
    account.videoModels.some(({ available, limits }) => available && limits.supportedResolutions.length > 0) &&
    account.scriptModels.some(({ available }) => available) &&
    account.videoPromptPolishPricing !== undefined
  )
}
