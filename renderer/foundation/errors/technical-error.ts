import { keyOfErrorCode } from './error-keys'

/** The words that the bridge puts before every failure, which name the request. */
const BRIDGE_PREFIX = /^Error invoking remote method '[^']*':\s*/i
const ERROR_CLASS =
  /^(?:Error|CapabilityGenerationError|CloudGenerationError|KieProviderError|KieVideoProviderError|VolcengineVideoProviderError):\s*/i
const BRACKETED_CODE = /(?:^|:\s*)\[([a-z]\w+)\]/i
const BARE_CODE = /^(?:\w*Error:\s*)?([A-Z][A-Z0-9_]+)$/

export function stripTechnicalPrefixes(text: string): string {
  return text.trim().replace(BRIDGE_PREFIX, '').replace(ERROR_CLASS, '').trim()
}

/** What to keep of a failure, together with its code, so that it can be told in any language later. */
export function readTechnicalErrorMessage(error: unknown): string {
  return stripTechnicalPrefixes(rawErrorMessage(error))
}

export function readTechnicalErrorCode(error: unknown, explicitCode?: string | null): string | undefined {
  const given = explicitCode?.trim()
  if (given) return given.toUpperCase()
  if (isObject(error)) {
    const field = error.generationErrorCode ?? error.errorCode ?? error.code
    if (typeof field === 'string' && field.trim()) return field.trim().toUpperCase()
  }
  const message = readTechnicalErrorMessage(error)
  const bracketed = BRACKETED_CODE.exec(message)?.[1]
  if (bracketed) return bracketed.toUpperCase()
  const bare = BARE_CODE.exec(message)?.[1]
  return bare && keyOfErrorCode(bare) ? bare : undefined
}

export function rawErrorMessage(error: unknown): string {
  if (typeof error === 'string') return error
  return isObject(error) && typeof error.message === 'string' ? error.message : ''
}

export const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null
