import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { RuntimeDiagnostics } from './runtime-diagnostics'

let folder: string
let logs: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'runtime-log-'))
  logs = join(folder, 'logs/runtime')
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

function entries(): Record<string, unknown>[] {
  const lines = readFileSync(join(logs, 'runtime.jsonl'), 'utf8').trimEnd().split('\n')
  return lines.map((line) => JSON.parse(line))
}

/** A process of its own, since the capture changes the console and the handling of errors for good. */
function runCaptured(code: string) {
  const script = join(folder, 'program.mts')
  writeFileSync(
    script,
    `import { RuntimeDiagnostics } from ${JSON.stringify(pathToFileURL(join(import.meta.dirname, 'runtime-diagnostics.ts')))}
     const log = new RuntimeDiagnostics(${JSON.stringify(folder)})
     log.installConsoleCapture()
     log.installConsoleCapture()
     ${code}`,
  )
  return spawnSync(process.execPath, ['--import', 'tsx', script], { encoding: 'utf8' })
}

test('the console goes on showing everything, and the log keeps it by area and without secrets', () => {
  const { stdout, stderr } = runCaptured(`
    console.warn('[TovanStudio][network] request failed', new Error('token=abc'), { origin: 'https://a.test' }, 404)
    console.error(JSON.stringify({ event: 'generation_task_failed', taskId: 't1', prompt: 'A girl' }))
    console.info('plain', ['dropped'])
    console.log('not captured')`)
  expect(stdout).toBe("plain [ 'dropped' ]\nnot captured\n")
  expect(stderr).toContain('A girl')
  const written = entries()
  expect(written).toMatchObject([
    {
      level: 'warn',
      event: 'tovan:network',
      message: '[TovanStudio][network] request failed 404',
      origin: 'https://a.test',
      error: { name: 'Error', message: 'token=[REDACTED]' },
    },
    { level: 'error', event: 'generation_task_failed', taskId: 't1', prompt: '[REDACTED]' },
    { level: 'info', event: 'console', message: 'plain' },
  ])
  expect(new Set(written.map(({ sessionId }) => sessionId)).size).toBe(1)
  expect(statSync(join(logs, 'runtime.jsonl')).mode & 0o777).toBe(process.platform === 'win32' ? 0o666 : 0o600)
})

test('errors that nobody caught are on record and on the console, and the process goes on', () => {
  const { status, stderr } = runCaptured(`
    setTimeout(() => { throw new Error('thrown') })
    void Promise.reject('rejected')
    setTimeout(() => process.exit(7), 50)`)
  expect(status).toBe(7)
  expect(stderr).toMatch(/rejected[^]*Error: thrown/)
  expect(entries()).toMatchObject([
    { event: 'process-unhandled-rejection', error: { message: 'rejected' } },
    { event: 'process-uncaught-exception', error: { message: 'thrown' } },
  ])
})

test('a full log makes way for a new one, and four old ones remain', () => {
  const log = new RuntimeDiagnostics(folder)
  log.info('run-0')
  writeFileSync(join(logs, 'runtime.jsonl.17'), '')
  for (let run = 1; run <= 6; run += 1) {
    truncateSync(join(logs, 'runtime.jsonl'), 8 * 1024 * 1024)
    log.info(`run-${run}`)
  }
  truncateSync(join(logs, 'runtime.jsonl'), 8 * 1024 * 1024 - 1)
  log.info('still run-6')
  expect(readdirSync(logs).sort()).toEqual(['runtime.jsonl', ...[1, 2, 3, 4].map((age) => `runtime.jsonl.${age}`)])
  expect(readFileSync(join(logs, 'runtime.jsonl.1'), 'utf8')).toContain('run-5')
  expect(readFileSync(join(logs, 'runtime.jsonl.4'), 'utf8')).toContain('run-2')
})

test('a log that cannot be written fails nobody', () => {
  writeFileSync(join(folder, 'logs'), 'a file in the way')
  const { status, stderr } = runCaptured(`console.warn('on')`)
  expect(status).toBe(0)
  expect(stderr).toMatch(/^on\n\[TovanStudio\]\[diagnostics\] Failed to write runtime log\./)
  expect(existsSync(logs)).toBe(false)
})
