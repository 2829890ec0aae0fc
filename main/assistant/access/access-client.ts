import type { AssistantAccessState } from '#schema/records/assistant-engines'
import { type AssistantAccessIdentity, isTransient, requestAccessPolicy, unavailable } from './access-policy'

interface Deps {
  identity(): AssistantAccessIdentity
  fetch: typeof fetch
  now?: () => number
  /** Answers the function that cancels the timer. */
  schedule?: (callback: () => void, delayMs: number) => () => void
}

interface Answer {
  key: string
  checkedAt: number
  state: AssistantAccessState
}

/** Counted from the start of the request that won the lease. */
const POLICY_TTL_MS = 60_000
const POLICY_REFRESH_MS = 30_000
const FAILURE_RETRY_MS = 5000

/** The cloud's leave to run the assistant, as a short lease for one identity, which outlasts brief network trouble. */
export class AssistantAccessClient {
  readonly #deps: Required<Deps>
  readonly #listeners = new Set<(state: AssistantAccessState) => void>()
  #cached: Answer | undefined
  #attempt: Answer | undefined
  #pending: { key: string; state: Promise<AssistantAccessState>; controller: AbortController } | undefined
  #cancelExpiry = () => {}
  #closed = false

  constructor({ now = Date.now, schedule = scheduleInBackground, ...deps }: Deps) {
    this.#deps = { ...deps, now, schedule }
  }

  /** Never fails. A forced read asks the service and tells its very answer, whatever lease there is. */
  async read(force = false): Promise<AssistantAccessState> {
    if (this.#closed) return unavailable()
    const identity = this.#deps.identity()
    const key = keyOf(identity)
    this.#forgetOthersThan(key)
    const known = force ? undefined : this.#recentState(key)
    if (known) return known

    const pending = (this.#pending ??= this.#startLoad(identity, key))
    try {
      const state = await pending.state
      if (!this.#serves(key)) return unavailable('identity_changed')
      return force ? state : this.#effective(state, key)
    } finally {
      if (this.#pending === pending) this.#pending = undefined
    }
  }

  /** Answers from memory: it guards every step of a run. */
  assertAllowed(): void {
    if (this.#closed || !this.#lease(keyOf(this.#deps.identity()))) throw new Error('AGENT_ACCESS_DISABLED')
  }

  subscribe(listener: (state: AssistantAccessState) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  close(): void {
    this.#closed = true
    this.#pending?.controller.abort()
    this.#listeners.clear()
    this.#keep(undefined)
  }

  #forgetOthersThan(key: string): void {
    if (this.#cached && this.#cached.key !== key) {
      this.#keep(undefined)
      this.#publish(unavailable('identity_changed'))
    }
    if (this.#pending && this.#pending.key !== key) {
      this.#pending.controller.abort()
      this.#pending = undefined
    }
  }

  #recentState(key: string): AssistantAccessState | undefined {
    const answer = this.#youngerThan(POLICY_REFRESH_MS, this.#cached, key)
    if (answer && answer.reason !== 'unavailable') return answer
    const attempt = this.#youngerThan(FAILURE_RETRY_MS, this.#attempt, key)
    return attempt && isTransient(attempt) ? this.#effective(attempt, key) : undefined
  }

  #startLoad(identity: AssistantAccessIdentity, key: string) {
    const controller = new AbortController()
    return { key, controller, state: Promise.resolve().then(() => this.#load(identity, key, controller.signal)) }
  }

  async #load(identity: AssistantAccessIdentity, key: string, signal: AbortSignal): Promise<AssistantAccessState> {
    const { now, fetch } = this.#deps
    const startedAt = now()
    const { state, status } = await requestAccessPolicy(fetch, identity, signal)
    if (signal.aborted || !this.#serves(key)) return unavailable('identity_changed')
    this.#attempt = { key, checkedAt: now(), state }
    const effective = this.#effective(state, key)
    const retainedLease = effective !== state
    console.info('[TovanStudio][assistant-access]', JSON.stringify({ ...state, status, elapsedMs: now() - startedAt, retainedLease }))
    if (!retainedLease) this.#keep({ key, checkedAt: startedAt, state })
    this.#publish(effective)
    return state
  }

  #keep(answer: Answer | undefined): void {
    this.#cancelExpiry()
    this.#cached = answer
    if (!answer?.state.allowed) return
    const expire = () => {
      if (this.#cached !== answer) return
      this.#cached = { ...answer, state: unavailable() }
      this.#publish(unavailable())
    }
    this.#cancelExpiry = this.#deps.schedule(expire, Math.max(0, answer.checkedAt + POLICY_TTL_MS - this.#deps.now()))
  }

  #effective(state: AssistantAccessState, key: string): AssistantAccessState {
    return (isTransient(state) && this.#lease(key)) || state
  }

  #lease(key: string): AssistantAccessState | undefined {
    const state = this.#youngerThan(POLICY_TTL_MS, this.#cached, key)
    return state?.allowed ? state : undefined
  }

  #youngerThan(ageMs: number, answer: Answer | undefined, key: string): AssistantAccessState | undefined {
    return answer?.key === key && this.#deps.now() - answer.checkedAt < ageMs ? answer.state : undefined
  }

  #serves(key: string): boolean {
    return !this.#closed && keyOf(this.#deps.identity()) === key
  }

  #publish(state: AssistantAccessState): void {
    for (const listener of this.#listeners) listener(state)
  }
}

function keyOf({ owner, baseUrl, credential }: AssistantAccessIdentity): string {
  return JSON.stringify([owner, baseUrl, credential?.baseUrl, credential?.token])
}

function scheduleInBackground(callback: () => void, delayMs: number): () => void {
  const timer = setTimeout(callback, delayMs).unref()
  return () => clearTimeout(timer)
}
