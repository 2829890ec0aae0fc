import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { runTests } from './run-tests.mjs'

const THROWN_LATER = `test('begins', () => {}); Promise.reject(new Error('Nobody waited.')); await new Promise(setImmediate)`
const CUT_OFF = `test('is killed', async () => { process.kill(process.pid, 'SIGKILL'); await new Promise(() => {}) })`

test('a file that fails is tried again in a new process, alone, and one that fails twice is a failure', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'run-tests-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text)
  const tries = join(folder, 'tries')
  mkdirSync(tries)
  write(
    'vitest.config.mjs',
    `import { reportFailures } from ${JSON.stringify(resolve('scripts/test-failures.ts'))}
    export default { test: { globals: true, reporters: ['default', reportFailures()] } }`,
  )
  /** Each try leaves a file. Only the first does what is given. */
  const addTests = (name: string, first: string) =>
    write(
      `${name}.test.js`,
      `import { existsSync, writeFileSync } from 'node:fs'
      const path = ${JSON.stringify(join(tries, name))}
      const isFirst = !existsSync(path + 1)
      writeFileSync(path + (isFirst ? 1 : 2), '')
      if (isFirst) { ${first} }
      else test('passes', () => {})`,
    )
  addTests('fine', `test('passes', () => {})`)
  addTests('flaky', `test('fails', () => expect(1).toBe(2))`)
  addTests('thrown', THROWN_LATER)
  addTests('killed', CUT_OFF)
  const said = vi.spyOn(console, 'log').mockImplementation(() => {})
  onTestFinished(() => said.mockRestore())
  const run = (...args: string[]) => runTests(['--root', folder, ...args], { stdio: 'ignore' })

  expect(await run('test')).toBe(0)
  expect(readdirSync(tries).sort()).toEqual(['fine1', 'flaky1', 'flaky2', 'killed1', 'killed2', 'thrown1', 'thrown2'])
  const lines = said.mock.calls.flat().join('\n')
  expect(lines).toContain('fails: expected 1 to be 2')
  expect(lines).toContain('Nobody waited.')

  write('broken.test.js', `test('broken', () => expect(1).toBe(2))`)
  expect(await run('broken', '-t', 'broken')).toBe(1)
})
