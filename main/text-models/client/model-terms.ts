import type { ModelCall } from './transports'

/** What a model takes, as far as its refusals have told. A refused request costs nothing, so it is changed and sent again. */
export interface ModelTerms {
  maxOutputTokens?: number
  /** It writes with its own temperature only. */
  hasFixedTemperature?: true
  /** The answer's shape is told in words. */
  takesNoSchema?: true
  /** OpenAI's own models behind another address. */
  limitsCompletion?: true
}

export type FittedCall = ModelCall & Pick<ModelTerms, 'takesNoSchema' | 'limitsCompletion'>

const SMALLEST_BUDGET = 1024
/** With less, a script would be paid for and cut off. */
const USUAL_SCRIPT = 20_000
const AFFORDABLE = /can only afford (\d+)/iu
/** Not within a model's name or a date. */
const NUMBERS = /(?<![\w.-])\d{4,7}(?![\w-]|\.\d)( \(exclusive\))?/gu
const NAMES_BUDGET = /max_?(?:completion_?|output_?)?tokens|output (?:token )?limit/iu
/** With these, the request would be refused in any form. */
const NOT_ABOUT_REQUEST =
  /API_KEY_INVALID|FAILED_PRECONDITION|location is not supported|token count|billing|blocked|content_policy|moderation/iu

export function fitToTerms(call: ModelCall, { maxOutputTokens = Infinity, hasFixedTemperature, ...terms }: ModelTerms): FittedCall {
  const temperature = hasFixedTemperature ? undefined : call.temperature
  return { ...call, ...terms, temperature, tokenBudget: Math.min(call.tokenBudget, maxOutputTokens) }
}

interface Refusal {
  status: number
  text: string
}

/** The terms under which a refused call is worth sending once more. Each step gives up something, so this comes to an end. */
export function termsAfterRefusal(
  terms: ModelTerms,
  call: FittedCall,
  { status, text }: Refusal,
  { configuredTokens, sentSchema }: { configuredTokens: number; sentSchema: boolean },
): ModelTerms | undefined {
  const { tokenBudget } = call
  // A small balance covers a shorter answer.
  if (status === 402) {
    const covered = Number(AFFORDABLE.exec(text)?.[1] ?? 0)
    const maxOutputTokens = covered < USUAL_SCRIPT ? configuredTokens : Math.min(configuredTokens, covered)
    return maxOutputTokens < tokenBudget && namesTokenBudget(tokenBudget, text) ? { ...terms, maxOutputTokens } : undefined
  }
  if (status === 400 || status === 422) {
    if (call.temperature !== undefined && /temperature/iu.test(text) && /unsupported|not support/iu.test(text))
      return { ...terms, hasFixedTemperature: true }
    if (!call.limitsCompletion && /unsupported parameter.*max_tokens.*max_completion_tokens/isu.test(text))
      return { ...terms, limitsCompletion: true }
    const maxOutputTokens = lowerTokenBudget(tokenBudget, text, configuredTokens)
    if (maxOutputTokens) return { ...terms, maxOutputTokens }
  }
  // Gemini doesn't say what it minds about a schema, and some gateways for it don't know the path of a request that has one.
  const isVague = status === 400 || status === 404
  return isVague && sentSchema && !NOT_ABOUT_REQUEST.test(text) ? { ...terms, takesNoSchema: true } : undefined
}

/** What a refusal of so many tokens names, else what is configured, else half. Undefined when it is about something else. */
export function lowerTokenBudget(tokenBudget: number, refusal: string, configured = tokenBudget): number | undefined {
  if (tokenBudget <= SMALLEST_BUDGET || !namesTokenBudget(tokenBudget, refusal)) return undefined
  const named = Array.from(refusal.replace(/(?<=\d)[,_](?=\d{3}\b)/gu, '').matchAll(NUMBERS), ([text, exclusive]) =>
    exclusive ? parseInt(text, 10) - 1 : parseInt(text, 10),
  )
  const lower = named.filter((limit) => limit >= SMALLEST_BUDGET && limit < tokenBudget)
  if (lower.length > 0) return Math.max(...lower)
  return configured < tokenBudget ? configured : Math.max(SMALLEST_BUDGET, tokenBudget >> 1)
}

const namesTokenBudget = (tokenBudget: number, refusal: string) => refusal.includes(String(tokenBudget)) || NAMES_BUDGET.test(refusal)
