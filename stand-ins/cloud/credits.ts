import { cloudRefusal } from './cloud-desk'

/** What an entry of the history was for, under the service's own names. */
export interface CreditPurpose {
  reason: string
  generation_kind?: string
  generation_operation?: string
  generation_task_id?: string
  project_id?: string
}

export interface CreditEntry extends CreditPurpose {
  id: string
  kind: 'grant' | 'consume' | 'refund'
  /** Below 0 for what is consumed. */
  amount_credits: number
  balance_after: number
  created_at: string
}

/** The credit history of every account. A balance is what its last entry left. */
export class Credits {
  readonly #entries = new Map<string, CreditEntry[]>()

  /** The newest first. */
  history(accountId: string): CreditEntry[] {
    return this.#entries.get(accountId) ?? []
  }

  balance(accountId: string): number {
    return this.history(accountId)[0]?.balance_after ?? 0
  }

  grant(accountId: string, credits: number, purpose: CreditPurpose): void {
    this.#enter(accountId, 'grant', credits, purpose)
  }

  /** Refuses with 402 what the balance doesn't cover. */
  consume(accountId: string, credits: number, purpose: CreditPurpose): void {
    if (credits > this.balance(accountId)) throw cloudRefusal(402, 'INSUFFICIENT_CREDITS', 'Not enough credits.', { retryable: false })
    this.#enter(accountId, 'consume', -credits, purpose)
  }

  refund(accountId: string, credits: number, purpose: CreditPurpose): void {
    this.#enter(accountId, 'refund', credits, purpose)
  }

  #enter(accountId: string, kind: CreditEntry['kind'], amount: number, purpose: CreditPurpose) {
    const earlier = this.history(accountId)
    const entry = {
      ...purpose,
      id: `${accountId}-entry-${earlier.length + 1}`,
      kind,
      amount_credits: amount,
      balance_after: this.balance(accountId) + amount,
      created_at: new Date().toISOString(),
    }
    this.#entries.set(accountId, [entry, ...earlier])
  }
}
