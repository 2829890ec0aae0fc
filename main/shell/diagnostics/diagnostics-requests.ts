/*
 * Answers a window's request to upload diagnostics, checking the shape of its range before the
 * service sees it.
 */
import type { DiagnosticRange } from '#bridge/diagnostics'
import { isRecord } from '#schema/record-reading'
import { answer, type Handlers } from '../../platform/bridge'
import type { DiagnosticLogService } from './diagnostic-log-service'

export function diagnosticsRequests(service: Pick<DiagnosticLogService, 'upload'>): Handlers<'diagnostics'> {
  return { upload: answer(readRange, (range) => service.upload(range)) }
}

function readRange(input: unknown): [DiagnosticRange] {
  if (!isRecord(input)) throw new Error('Diagnostic range must be an object.')
  const { rangeStart, rangeEnd } = input
  if (typeof rangeStart !== 'string' || typeof rangeEnd !== 'string') throw new Error('Diagnostic range requires start and end timestamps.')
  // Copies just the two fields; whether they are valid dates is checked when the archive is made.
  return [{ rangeStart, rangeEnd }]
}
