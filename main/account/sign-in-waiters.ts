/** What the user has started and can only go on when they have signed in. */
export class SignInWaiters {
  readonly #waiters = new Set<(failure?: Error) => void>()

  wait(timeoutMs: number): Promise<void> {
    return new Promise((resolve, reject) => {
      const settle = (failure?: Error) => {
        clearTimeout(timer)
        this.#waiters.delete(settle)
        if (failure) reject(failure)
        else resolve()
      }
      const timer = setTimeout(() => settle(new Error('Cloud generation login timed out.')), timeoutMs)
      this.#waiters.add(settle)
    })
  }

  release(): void {
    for (const settle of this.#waiters) settle()
  }

  cancel(): void {
    for (const settle of this.#waiters) settle(new Error('Cloud generation login was canceled.'))
  }
}
