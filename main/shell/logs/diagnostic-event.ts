import { randomUUID } from 'node:crypto'
import { type JsonRecord, readString, toRecord, toText } from '#schema/record-reading'

/** What support sees of an error or a warning without opening the report. */
export interface DiagnosticEvent {
  id: string
  session_id: string
  occurred_at: string
  category: string
  code: string
  error_name?: string
  task_id?: string
  request_id?: string
  provider?: string
  route_id?: string
  model_id?: string
  summary: string
}

const MAX_SUMMARY_LENGTH = 1000

/** Given an entry as it stands in a log. */
export function diagnosticEventFromLog(entry: JsonRecord): DiagnosticEvent {
  const error = toRecord(entry.error)
  const cause = toRecord(error.cause)
  const readFirst = (...keys: string[]) => readString(entry, ...keys) ?? readString(error, ...keys) ?? readString(cause, ...keys)
  return {
    id: randomUUID(),
    session_id: readString(entry, 'sessionId') ?? 'unknown-session',
    occurred_at: readString(entry, 'timestamp') ?? '',
    category: readFirst('category') ?? 'client',
    code: readCode(entry, error, cause),
    error_name: readString(entry, 'errorName') ?? readString(error, 'name') ?? readString(cause, 'name'),
    task_id:
      readString(entry, 'taskId', 'task_id', 'providerTaskId', 'provider_task_id', 'remoteTaskId', 'remote_task_id') ??
      readString(error, 'taskId', 'task_id') ??
      readString(cause, 'taskId', 'task_id'),
    request_id: readFirst('requestId', 'request_id'),
    provider: readFirst('provider'),
    route_id: readFirst('routeId', 'route_id', 'route'),
    model_id: readFirst('modelId', 'model_id', 'model'),
    summary: summarize(entry, error, cause),
  }
}

function readCode(entry: JsonRecord, error: JsonRecord, cause: JsonRecord): string {
  const given = readString(entry, 'code', 'errorCode') ?? readString(error, 'code', 'errorCode') ?? readString(cause, 'code')
  if (given) return given
  const texts = [entry.errorMessage, entry.errorDetail, error.message, cause.message, entry.reason, entry.message]
  const found = texts.map((text) => codeInside(toText(text))).find((code) => code !== undefined)
  if (found) return found
  const event = toText(entry.event)
    .replace(/^tovan:/i, '')
    .replace(/[^a-z0-9]+/gi, '_')
    .replace(/^_|_$/g, '')
  return event.toUpperCase() || 'CLIENT_RUNTIME_WARNING'
}

function codeInside(text: string): string | undefined {
  const networkCode = /\bERR_[A-Z0-9_]+\b/.exec(text)?.[0]
  // The marks of redaction look like codes.
  return networkCode ?? /\[(?!REDACTED\]|LOCAL_PATH\]|USER_DATA\]|TRUNCATED\])([A-Z][A-Z0-9_]{2,127})\]/.exec(text)?.[1]
}

function summarize(entry: JsonRecord, error: JsonRecord, cause: JsonRecord): string {
  const texts = [
    entry.errorMessage,
    entry.errorDetail,
    error.detail,
    cause.detail,
    error.message,
    cause.message,
    entry.reason,
    entry.message,
  ]
  const distinct = [...new Set(texts.map(toText))].filter(Boolean)
  return (distinct.join(' · ') || toText(entry.event) || 'Client runtime warning').slice(0, MAX_SUMMARY_LENGTH)
}
