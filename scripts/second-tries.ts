import type { Reporter, TestModule } from 'vitest/node'

/** Ends a run by naming the tests that passed only on their second try: each has a fault, in itself or in the program. */
export const secondTries: Reporter = {
  onTestRunEnd(modules: readonly TestModule[]) {
    const tests = modules.flatMap(({ children }) => [...children.allTests('passed')]).filter((test) => test.diagnostic()?.flaky)
    if (tests.length === 0) return
    console.log('These tests needed a second try. Mend them:')
    for (const test of tests) {
      const [reason = ''] = test.result().errors?.[0]?.message.split('\n') ?? []
      console.log(`  ${test.module.relativeModuleId} > ${test.fullName}\n    ${reason}`)
    }
  },
}
