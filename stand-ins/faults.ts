/** What goes wrong at a step. */
export type Fault =
  /** Answers with this status in place of the work; the body is the service's own form of error unless one is given. */
  | { kind: 'fail'; status: number; message?: string; body?: unknown; headers?: Record<string, string> }
  /** Does the work and charges it, and yet answers with this status and nothing else, as what stands before a service can do. */
  | { kind: 'disown'; status: number }
  /** Holds the request until `until` settles, and then serves it. Without `until` it is held until the service closes. */
  | { kind: 'stall'; until?: Promise<unknown> }
  /** Does the work and charges it, and answers once `until` settles. */
  | { kind: 'delay'; until: Promise<unknown> }
  /** Drops the connection: before the work, after it (it is charged, but no answer arrives), or after half of the answer. */
  | { kind: 'cut'; when: 'before' | 'after' | 'midway' }

export interface FaultTiming {
  /** Requests of the step that are served first. */
  skip?: number
  /** Requests that meet the fault; one unless told. */
  times?: number
}

export class Faults {
  #planned: { step: string; fault: Fault; skip: number; times: number }[] = []

  at(step: string, fault: Fault, { skip = 0, times = 1 }: FaultTiming = {}): void {
    this.#planned.push({ step, fault, skip, times })
  }

  clear(): void {
    this.#planned = []
  }

  /** The fault that the next request of the step meets, if any. */
  take(step: string): Fault | undefined {
    const planned = this.#planned.find((candidate) => candidate.step === step && candidate.times > 0)
    if (!planned || planned.skip-- > 0) return undefined
    planned.times--
    return planned.fault
  }
}
