// Runs the tests. A file in which something failed is tried once more, in a new process and without the load of the others:
// what the first try has left behind would fail a second one beside it. What fails twice is a fault.
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Gives the exit code. `launcher` is the command, if any, that starts the tests' process. */
export async function runTests(args, { launcher = [], stdio = 'inherit' } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-tests-'))
  const report = join(folder, 'failures.json')
  const run = (...all) => {
    // Not through npx, which on Windows is a script: the shell that runs it would cut the name of a test at its blanks.
    const [command, ...rest] = [...launcher, process.execPath, 'node_modules/vitest/vitest.mjs', 'run', ...all]
    return spawnSync(command, rest, { stdio, env: { ...process.env, TOVAN_TEST_FAILURES: report } }).status ?? 1
  }
  try {
    const code = run(...args)
    if (code === 0 || !existsSync(report)) return code
    const { parseCLI } = await import('vitest/node')
    const parse = (all) => parseCLI(['vitest', 'run', ...all])
    // A second try would take only its share of the files that failed.
    if (parse(args).options.shard) return code
    const failures = JSON.parse(readFileSync(report, 'utf8'))
    console.log(`\nA second try for ${failures.length} ${failures.length === 1 ? 'file' : 'files'}`)
    // An option's value may read like a filter. Without it, the option would take the first file for its value.
    const isFilter = (arg, at) => parse(args).filter.includes(arg) && parse(args.with(at, '?')).filter.includes('?')
    const second = run(...args.filter((arg, at) => !isFilter(arg, at)), ...failures.map(({ file }) => file))
    if (second !== 0) return second
    console.log('These failed at the first try only. Each has a fault, in itself or in the program. Mend them:')
    for (const { file, reasons } of failures) console.log([file, ...reasons].join('\n    '))
    return 0
  } finally {
    rmSync(folder, { recursive: true })
  }
}
