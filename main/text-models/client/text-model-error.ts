import { provesNothingTaken, serviceRefusalCode } from '#schema/generation/service-refusals'
import { cleanPromptText } from '#schema/prompts/prompt-text'
import { cutText } from '#schema/record-reading'
import { withoutKey } from '../../provider-keys/provider-messages'

const MESSAGE_LENGTH = 800
const LOCATION_REFUSED =
  'Gemini API rejected the request because the current network location is not supported. Use a supported proxy or server-side Gemini proxy, then retry extraction.'

export class TextModelError extends Error {
  /** Where the message alone would be read as another failure. */
  readonly code: string | undefined
  readonly httpStatus: number | undefined
  /** The provider may have done the work all the same, and charged it. */
  readonly mayBePaid: boolean | undefined

  constructor(message: string, { code, httpStatus, mayBePaid }: Partial<Pick<TextModelError, 'code' | 'httpStatus' | 'mayBePaid'>> = {}) {
    super(message)
    this.name = 'TextModelError'
    this.code = code ?? (httpStatus === 401 ? 'PROVIDER_AUTH_FAILED' : httpStatus === 402 ? 'PROVIDER_QUOTA_EXHAUSTED' : undefined)
    this.httpStatus = httpStatus
    this.mayBePaid = mayBePaid
  }
}

export function httpFailure(httpStatus: number, answer: string, fallback: string): TextModelError {
  const mayBePaid = !provesNothingTaken({ status: httpStatus, text: answer })
  return new TextModelError(formatGeminiHttpError(answer, fallback), { httpStatus, code: serviceRefusalCode(answer), mayBePaid })
}

/** The model won't write this, whoever asks again. */
export function contentRefusal(reason: string): TextModelError {
  const code = /RECITATION/u.test(reason) ? 'GENERATION_COPYRIGHT_REJECTED' : 'GENERATION_PROMPT_CONTENT_SAFETY_REJECTED'
  return new TextModelError(`The text model refused the request: ${reason}`, { code })
}

export function formatGeminiHttpError(answer: string, fallback: string): string {
  const message = cleanPromptText(answer) || fallback
  if (/User location is not supported/iu.test(message)) return LOCATION_REFUSED
  return message.length > MESSAGE_LENGTH ? `${cutText(message, MESSAGE_LENGTH - 3)}...` : message
}

/** Node quotes a malformed address or header, and with it the key. Any other failure stays as it is. */
export function failureWithoutKey(failure: unknown, apiKey: string): unknown {
  if (!(failure instanceof Error)) return failure
  const message = withoutKey(failure.message, apiKey)
  if (message === failure.message && failureWithoutKey(failure.cause, apiKey) === failure.cause) return failure
  return new TextModelError(message, failure instanceof TextModelError ? failure : {})
}
