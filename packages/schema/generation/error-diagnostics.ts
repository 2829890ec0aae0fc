import { technicalMessage } from './technical-message'

/** What support needs of a failure, without the provider's own words. */
export interface GenerationErrorDiagnostics {
  httpStatus?: number
  inputField?: string
  providerCode?: string
  requestId?: string
}

const HTTP_STATUS = [/\bHTTP\s+([45]\d\d)\b/i]
const PROVIDER_CODE = [/["'](?:error_)?code["']\s*:\s*["']([a-z][\w.-]{1,79})["']/i, /\[([a-z][\w.-]{1,79})\]\s*:/i]
const OWN_CODE = /^(?:ALL_PROVIDERS|CLOUD|GENERATION|KIE|OPENAI|PROVIDER|RUNWAY|VOLCENGINE)_/i
const REQUEST_ID = [/["']request_?id["']\s*:\s*["']([a-z\d][\w.:-]{1,159})["']/i, /request[ _-]?id\s*[:=]\s*([a-z\d][\w.:-]{1,159})/i]
const INPUT_FIELD = [
  /\bparameter\s*["'`]?([a-z][\w.[\] -]{0,79}?)["'`]?\s+(?:must|is|cannot|should)\b/i,
  /(?<![\w.\]])([a-z]\w*(?:\[\d+\])?(?:\.[a-z]\w*(?:\[\d+\])?)*)\s+(?:is (?:required|invalid|unsupported)|must be|cannot be)\b/i,
]

export function extractGenerationErrorDiagnostics(detail: unknown): GenerationErrorDiagnostics | undefined {
  const text = technicalMessage(detail)
  const find = (patterns: RegExp[]) => patterns.map((pattern) => pattern.exec(text)?.[1]).find(Boolean)
  const [httpStatus, providerCode, requestId, inputField] = [HTTP_STATUS, PROVIDER_CODE, REQUEST_ID, INPUT_FIELD].map(find)
  const found = {
    ...(httpStatus && { httpStatus: Number(httpStatus) }),
    ...(providerCode && !OWN_CODE.test(providerCode) && { providerCode }),
    ...(requestId && { requestId }),
    ...(inputField && { inputField: inputField.trim().slice(0, 80) }),
  }
  return Object.keys(found).length > 0 ? found : undefined
}
