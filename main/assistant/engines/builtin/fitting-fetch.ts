import { type JsonRecord, toRecord } from '#schema/record-reading'
import { sendPatiently } from '../../../platform/rate-limits'
import { lowerTokenBudget } from '../../../text-models'

type Fetch = typeof globalThis.fetch
interface Change {
  apply(body: JsonRecord): JsonRecord
  /** The next request may be shorter. */
  isOfThisRequest?: boolean
}

const LIMIT_FIELDS = ['max_completion_tokens', 'max_tokens', 'maxOutputTokens']

/** Each model's own, by its address: what it has refused once, it isn't asked again. */
const learnt = new Map<string, Change[]>()

/** Sends a request that a model has refused for one of its settings again without that. A refused request costs nothing. */
export function fittingFetch(fetch: Fetch): Fetch {
  return async (input, init) => {
    const given = typeof init?.body === 'string' ? toRecord(JSON.parse(init.body)) : {}
    const key = `${input instanceof Request ? input.url : String(input).split('?')[0]} ${String(given.model)}`
    let changes = learnt.get(key) ?? []
    for (;;) {
      const body = changes.reduce((result, change) => change.apply(result), given)
      const request = typeof init?.body === 'string' ? { ...init, body: JSON.stringify(body) } : init
      const response = await sendPatiently(() => fetch(input, request), init?.signal)
      if (response.status !== 400) {
        if (response.ok)
          learnt.set(
            key,
            changes.filter(({ isOfThisRequest }) => !isOfThisRequest),
          )
        return response
      }
      const text = await response.text()
      const change = changeAfterRefusal(body, text)
      if (!change) return new Response(text, response)
      changes = [...changes, change]
    }
  }
}

function changeAfterRefusal(body: JsonRecord, refusal: string): Change | undefined {
  if (body.tools && body.reasoning_effort !== 'none' && refusal.includes('reasoning_effort'))
    return { apply: (given) => ({ ...given, reasoning_effort: 'none' }) }
  const settings = toRecord(body.generationConfig)
  const field = LIMIT_FIELDS.find((name) => typeof (body[name] ?? settings[name]) === 'number')
  const { maxOutputTokens, tokensLeft } = (field && lowerTokenBudget(Number(body[field] ?? settings[field]), refusal)) || {}
  const limit = tokensLeft ?? maxOutputTokens
  if (!field || !limit) return undefined
  return {
    apply: (given) =>
      field in given
        ? { ...given, [field]: limit }
        : { ...given, generationConfig: { ...toRecord(given.generationConfig), [field]: limit } },
    isOfThisRequest: tokensLeft !== undefined,
  }
}
