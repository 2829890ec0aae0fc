import { contentSafetyCode } from './content-safety-code'

/** The services' own codes and words. They count before the HTTP status, which says "forbidden" of an empty balance. */
const REFUSALS: readonly (readonly [code: string, words: RegExp])[] = [
  ['PROVIDER_AUTH_FAILED', /API_KEY_INVALID|invalid_api_key|API key not valid/],
  // Gemini speaks of quota and billing then, too.
  ['PROVIDER_RATE_LIMITED', /PerMinute/],
  [
    'GENERATION_MODEL_UNSUPPORTED',
    /must be verified to use|location is not supported|territory not supported|model_not_found|ModelNotOpen|ServiceNotOpen|InvalidEndpointOrModel|not activated the model|no endpoints found|not a valid model|\blimit: 0\b|\bmodels?\b.{0,120}?(?:does not exist|(?:is|was) not found|no longer (?:available|supported)|has been (?:retired|shut down))/i,
  ],
  [
    'PROVIDER_QUOTA_EXHAUSTED',
    /AccountOverdue|ServiceOverdue|overdue balance|insufficient_quota|credit_balance|billing_hard_limit|(?:spend|usage)_limit_exceeded|SetLimitExceeded|(?:not|n't) have enough credits|can only afford|openrouter_(?:credits|key_limit)|key (?:limit exceeded|usage exceeds)|PerDay/i,
  ],
  ['PROVIDER_RATE_LIMITED', /rate_limit_exceeded|RateLimitExceeded|RequestBurstTooFast|ServerOverloaded|InflightBatchsizeExceeded/],
  ['SCRIPT_SOURCE_TOO_LONG', /context_length_exceeded|maximum context length|context (?:window|limit) (?:is )?exceeded|input token count/i],
  // The check itself has failed, not the content.
  ['PROVIDER_UNAVAILABLE', /ContentSecurityDetectionError|ClosedEndpoint/],
]

/** What a service's refusal is about, as far as its words tell. Give the whole answer: the words can stand at its end. */
export function serviceRefusalCode(answer: string): string | undefined {
  return contentSafetyCode(answer) ?? REFUSALS.find(([, words]) => words.test(answer))?.[0]
}
