import { expect, test } from 'vitest'
import { diagnosticEventFromLog } from './diagnostic-event'

const codes: [entry: Record<string, unknown>, code: string][] = [
  [{ code: ' MINE ', error: { message: '[OTHER]' } }, 'MINE'],
  [{ error: { code: 7, message: 'net::ERR_CONTENT_DECODING_FAILED [OTHER]' } }, 'ERR_CONTENT_DECODING_FAILED'],
  [{ error: { message: '[REDACTED] [PROVIDER_UNAVAILABLE] Later.' }, message: 'ERR_LATER' }, 'PROVIDER_UNAVAILABLE'],
  [{ error: { cause: { code: 'ECONNRESET' } }, message: '[MINE]' }, 'ECONNRESET'],
  [{ event: 'phase-failed', message: 'No code in [here]' }, 'PHASE_FAILED'],
  [{ event: ' tovan:desktop update ' }, 'DESKTOP_UPDATE'],
  [{ event: '…' }, 'CLIENT_RUNTIME_WARNING'],
]
test.each(codes)('of %j the code is %s', (entry, code) => {
  expect(diagnosticEventFromLog(entry).code).toBe(code)
})

test('an event tells whose failure it was and sums up its texts', () => {
  const cause = { message: 'Overloaded', provider: 'kie', taskId: 't-cause', model: 'video-1' }
  const entry = {
    timestamp: '2026-01-02T03:04:05.000Z',
    error: { name: 'KieError', message: 'Failed', cause },
    remoteTaskId: 't1',
    message: 'Failed',
  }
  expect(diagnosticEventFromLog(entry)).toEqual({
    id: expect.stringMatching(/^[\da-f-]{36}$/),
    session_id: 'unknown-session',
    occurred_at: entry.timestamp,
    category: 'client',
    code: 'CLIENT_RUNTIME_WARNING',
    error_name: 'KieError',
    task_id: 't1',
    provider: 'kie',
    model_id: 'video-1',
    summary: 'Failed · Overloaded',
  })
})
