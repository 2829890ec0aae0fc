import { promptPolicyDetail } from '#schema/generation/error-details'
import { provesNothingTaken } from '#schema/generation/service-refusals'
import { isRecord, readBoolean, readString, toRecord, toText } from '#schema/record-reading'
import { CloudGenerationError } from './cloud-generation-error'

const MAX_SNIPPET_LENGTH = 300

interface RefusedRequest {
  method: string
  path: string
  phase: 'request' | 'upload'
}

/** `body` is the parsed answer, or its text when that is no JSON. */
export function toCloudHttpError(request: RefusedRequest, response: Response, body: unknown): CloudGenerationError {
  const code = readApiErrorCode(body)
  return new CloudGenerationError(formatCloudHttpError(request, response, body), {
    httpStatus: response.status,
    code,
    category: findInError(body, (record) => readString(record, 'category')),
    retryable: findInError(body, (record) => readBoolean(record, 'retryable')),
    provesNothingTaken: provesNothingTaken({ status: response.status, text: toText(body) || JSON.stringify(body ?? '') }),
    detail: code === 'GENERATION_PROMPT_POLICY_BLOCKED' ? promptPolicyDetail(body) : undefined,
  })
}

export function readApiErrorMessage(body: unknown): string | undefined {
  const { message, detail, error } = toRecord(body)
  return toText(body) || [message, detail, error].map((value) => toText(value) || readString(value, 'message', 'code')).find(Boolean)
}

export function readApiErrorCode(body: unknown): string | undefined {
  return findInError(body, (record) => readString(record, 'code', 'error_code'))
}

/** The service tells of an error at the top of its answer, or under one of two keys. */
function findInError<Value>(body: unknown, read: (record: unknown) => Value | undefined): Value | undefined {
  const { detail, error } = toRecord(body)
  return read(body) ?? read(detail) ?? read(error)
}

function formatCloudHttpError({ method, path, phase }: RefusedRequest, { status, statusText, headers }: Response, body: unknown): string {
  const message = readApiErrorMessage(body) ?? `Cloud generation ${phase === 'upload' ? 'upload ' : ''}HTTP ${status}.`
  const requestId = headers.get('x-request-id')
  const saysMore = isRecord(body) && !(Object.keys(body).length === 1 && toText(body.message) === message)
  const details = [
    `${method} ${path}`,
    `HTTP ${status} ${statusText}`.trim(),
    requestId && `request_id=${requestId}`,
    saysMore && `body=${JSON.stringify(body).slice(0, MAX_SNIPPET_LENGTH)}`,
  ]
  return `${message} (${details.filter(Boolean).join(', ')}).`
}
