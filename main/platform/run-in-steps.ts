import { setImmediate } from 'node:timers/promises'

/** For work that would keep all else waiting: other work has its turn wherever it yields. */
export async function runInSteps<Result>(steps: Generator<unknown, Result>): Promise<Result> {
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value as Result
    await setImmediate()
  }
}
