import { mediaModelCatalogPath, resolveMediaApiBaseUrl } from '#schema/generation/media-api-address'
import type { MediaCapability, MediaProtocol } from '#schema/generation/own-key-providers'
import { localizeUserError, readTechnicalErrorMessage } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { MessageKey } from '../../foundation/texts/messages'
import type { Feedback } from '../feedback-line'

/** Of the machine, such as OPENAI_API_BASE_URL. */
const WRONG_VARIABLE = /^([A-Z][A-Z0-9]*_[A-Z0-9_]+) must be an absolute http/u
const REFUSED_KEY = /incorrect api.?key|api.?key not valid|no auth credentials/i

/** What went wrong in the user's language, and below it the provider's own words. */
export function describeProviderFailure(failure: unknown, t: Translate, fallbackKey: MessageKey = 'common.errors.requestFailed'): Feedback {
  const detail = readTechnicalErrorMessage(failure)
  if (detail.startsWith('Secure credential storage is not available'))
    return { failed: true, text: t('common.errors.secureCredentialStorageUnavailable') }
  const name = WRONG_VARIABLE.exec(detail)?.[1]
  if (name) return { failed: true, text: interpolateMessage(t('settings.providers.feedback.wrongAddressVariable'), { name }) }
  const text = localizeUserError(failure, t, fallbackKey)
  // Here a 401 is about the provider's key, not about a session of the studio's own.
  const isKeyRefused = text === t('common.errors.authenticationFailed') || REFUSED_KEY.test(detail)
  return { failed: true, text: isKeyRefused ? t('common.errors.providerAuthenticationFailed') : text, detail }
}

const LIST_FAILURES = [
  ['[MEDIA_MODELS_UNSUPPORTED]', 'mediaModelListUnsupported'],
  ['[PROVIDER_AUTH_FAILED]', 'mediaModelListAuthFailed'],
  ['Media API HTTP 404.', 'mediaModelListNotFound'],
  ['[PROVIDER_RATE_LIMITED]', 'mediaModelListRateLimited'],
] as const

export function modelListFailure(error: unknown): MessageKey {
  const message = readTechnicalErrorMessage(error)
  return `settings.providers.feedback.${LIST_FAILURES.find(([words]) => message.includes(words))?.[1] ?? 'modelListFailed'}`
}

/** Where the models were looked for, without anything secret. Empty when that is no web address. */
export function catalogUrl(baseUrl: string, protocol: MediaProtocol, capability: MediaCapability): string {
  if (!URL.canParse(baseUrl)) return ''
  const url = URL.parse(mediaModelCatalogPath(protocol, capability).slice(1), resolveMediaApiBaseUrl(baseUrl))
  return url && /^https?:$/.test(url.protocol) ? `${url.origin}${url.pathname}` : ''
}
