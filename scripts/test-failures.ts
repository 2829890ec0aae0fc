import { writeFileSync } from 'node:fs'
import type { Reporter, TestModule, TestSpecification } from 'vitest/node'

/** Tells `npm test` in which files something failed, with the reasons, so that it can try them again. */
export function reportFailures(path = process.env.TOVAN_TEST_FAILURES): Reporter {
  let started: readonly TestSpecification[] = []
  return {
    onTestRunStart(specifications) {
      started = specifications
    },
    onTestRunEnd(_modules, errors, reason) {
      if (!path || reason === 'interrupted') return
      // A process that could not start or was killed leaves its file without a result. What belongs to no file stays a failure.
      if (errors.some((error) => !error.VITEST_TEST_PATH && !error.message.startsWith('[vitest-pool'))) return
      const failures = started.flatMap(({ moduleId, testModule }) => {
        const thrown = errors.filter((error) => error.VITEST_TEST_PATH === moduleId).map(({ message }) => message)
        return hasPassed(testModule) && thrown.length === 0 ? [] : { file: moduleId, reasons: [...thrown, ...reasonsOf(testModule)] }
      })
      if (failures.length > 0) writeFileSync(path, JSON.stringify(failures))
    },
  }
}

const hasPassed = (module: TestModule | undefined) => module?.state() === 'passed' || module?.state() === 'skipped'

function reasonsOf(module: TestModule | undefined): string[] {
  if (!module || !['passed', 'failed'].includes(module.state())) return ['It did not finish.']
  const tests = [...module.children.allTests('failed')].map(
    (test) => `${test.fullName}: ${test.result().errors?.[0]?.message.split('\n')[0]}`,
  )
  return [...module.errors().map(({ message }) => message), ...tests]
}
