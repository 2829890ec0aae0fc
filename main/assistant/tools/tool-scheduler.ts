interface WaitingCall {
  isRead: boolean
  start(): void
}

/** Reads run side by side, a write runs alone, and no call overtakes an earlier one. */
export class AssistantToolScheduler {
  readonly #readLimit: number
  readonly #queue: WaitingCall[] = []
  #reads = 0
  #isWriting = false

  constructor(readLimit = 4) {
    this.#readLimit = readLimit
  }

  async run<Result>(isRead: boolean, action: () => Promise<Result>): Promise<Result> {
    // Resumed here, the action has the asynchronous context of its own caller and not that of the call which made room.
    await new Promise<void>((start) => {
      this.#queue.push({ isRead, start })
      this.#drain()
    })
    try {
      return await action()
    } finally {
      if (isRead) this.#reads--
      else this.#isWriting = false
      this.#drain()
    }
  }

  #drain(): void {
    for (let next = this.#queue[0]; next && !this.#isWriting; next = this.#queue[0]) {
      if (this.#reads >= (next.isRead ? this.#readLimit : 1)) return
      this.#queue.shift()
      if (next.isRead) this.#reads++
      else this.#isWriting = true
      next.start()
    }
  }
}
