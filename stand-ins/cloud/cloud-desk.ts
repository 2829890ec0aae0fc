import { Refusal, type ServiceAnswer } from '../loopback-service'
import type { Accounts } from './accounts'
import type { Credits } from './credits'

/** What all routes of the cloud share. */
export interface CloudDesk {
  accounts: Accounts
  credits: Credits
  idempotency: IdempotencyKeys
}

/** The service's form of a refusal. `more` goes beside code and message. */
export function cloudRefusal(status: number, code: string, message: string, more?: object): Refusal {
  return new Refusal(status, message, { detail: { code, message, ...more } })
}

export class IdempotencyKeys {
  readonly #answers = new Map<string, Promise<ServiceAnswer>>()

  /** Does the work once for a key within its scope, and repeats the answer afterwards. Refused work leaves the key free. */
  once(scope: string, key: string | undefined, work: () => ServiceAnswer | Promise<ServiceAnswer>): Promise<ServiceAnswer> {
    const name = JSON.stringify([scope, key])
    const answer = this.#answers.get(name) ?? Promise.resolve().then(work)
    if (key) this.#answers.set(name, answer)
    answer.catch(() => this.#answers.delete(name))
    return answer
  }
}
