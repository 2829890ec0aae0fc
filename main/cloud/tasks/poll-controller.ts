interface Wait {
  /** Set while a check was asked for and hasn't begun. */
  checkNow: boolean
  wake?: () => void
}

/** Lets the user have a task's status read at once, in place of after the pause. */
export class CloudTaskPollController {
  readonly #waits = new Map<string, Wait>()

  track(taskId: string): void {
    this.#waits.set(taskId, { checkNow: false })
  }

  release(taskId: string): void {
    this.#waits.delete(taskId)
  }

  /** False when nobody waits for the task. */
  requestImmediateCheck(taskId: string): boolean {
    const wait = this.#waits.get(taskId)
    if (!wait) return false
    wait.checkNow = true
    wait.wake?.()
    return true
  }

  /** A check that was asked for while a status request was under way ends the next pause before it begins. */
  async wait(taskId: string, pause: () => Promise<void>): Promise<void> {
    const wait = this.#waits.get(taskId) ?? { checkNow: false }
    if (!wait.checkNow) await Promise.race([pause(), new Promise<void>((resolve) => (wait.wake = resolve))])
    wait.checkNow = false
  }
}
