import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { StartupDiagnostics } from './startup-diagnostics'
import { withTimeout } from './with-timeout'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'startup-log-'))
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

test('each phase is timed, and a failure is on record without secrets and passes on unchanged', async () => {
  const log = new StartupDiagnostics(folder)
  log.startSession({ appVersion: '1.0.0', arch: undefined })
  expect(await log.phase('mcp-start', async () => 5)).toBe(5)
  const failure = new Error('Refused /home/ann/My Films/a.db', { cause: new Error('password=hunter2') })
  await expect(log.phase('auth-bootstrap', () => Promise.reject(failure))).rejects.toBe(failure)
  const entries = readFileSync(log.logPath, 'utf8').trimEnd().split('\n')
  expect(entries[0]).toMatch(/^\{"timestamp":"[^"]+Z","level":"info","event":"startup-session","appVersion":"1.0.0"\}$/)
  expect(entries.slice(1).map((entry) => JSON.parse(entry))).toMatchObject([
    { event: 'phase-start', phase: 'mcp-start' },
    { event: 'phase-complete', phase: 'mcp-start', durationMs: expect.any(Number) },
    { event: 'phase-start', phase: 'auth-bootstrap' },
    {
      level: 'error',
      event: 'phase-failed',
      durationMs: expect.any(Number),
      error: { message: 'Refused [LOCAL_PATH]', cause: { message: 'password=[REDACTED]' } },
    },
  ])
  expect(vi.mocked(console.error).mock.lastCall).toMatchObject(['[TovanStudio][startup] phase-failed', { phase: 'auth-bootstrap' }])
})

test('a log of 2 MiB makes way at the next start, a shorter one goes on', () => {
  const path = join(folder, 'logs/startup.log')
  mkdirSync(join(folder, 'logs'))
  writeFileSync(path, Buffer.alloc(2 * 1024 * 1024 - 1))
  new StartupDiagnostics(folder).info('second')
  new StartupDiagnostics(folder).info('third')
  expect(statSync(`${path}.previous`).size).toBeGreaterThan(2 * 1024 * 1024)
  expect(readFileSync(path, 'utf8')).toMatch(/^[^\n]*"third"[^\n]*\n$/)
})

test('a task that exceeds its limit fails, and its own failure afterwards hurts nobody', async () => {
  let fail: (error: Error) => void = () => {}
  const task = new Promise((_, reject) => {
    fail = reject
  })
  await expect(withTimeout(task, 5, 'The search')).rejects.toThrow('The search timed out after 5 ms.')
  fail(new Error('too late'))
  expect(await withTimeout(Promise.resolve(1), 60_000, 'The search')).toBe(1)
})
