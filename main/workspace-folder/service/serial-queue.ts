/** Runs work in the order of its arrival, each piece after the one before has ended, however it ended. */
export class SerialQueue {
  #tail: Promise<unknown> = Promise.resolve()

  run<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#tail.then(work)
    this.#tail = result.catch(() => {})
    return result
  }

  /** Also waits for what arrives meanwhile. */
  async idle(): Promise<void> {
    for (let awaited; awaited !== this.#tail; ) await (awaited = this.#tail)
  }
}
