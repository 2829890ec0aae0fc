import type { AssistantConversation } from '#schema/records/assistant-conversation'
import type { MessageKey } from '../../foundation/texts/messages'

/** What helps after a failure. "refresh" reads access, engines and prices again, and a turn can be retried after it or a "topUp". */
export type Remedy = 'retry' | 'refresh' | 'topUp' | 'none'

export interface Advice {
  text: MessageKey
  remedy: Remedy
}

/** The first row with a name that the code begins with, after its "AGENT_", holds. */
const ADVICE: readonly (readonly [names: string, text: MessageKey, remedy: Remedy])[] = [
  // A retry would inherit the spent budget and the first start time.
  ['BUDGET_EXHAUSTED', 'assistantRuntime.production.exhausted', 'none'],
  ['BUDGET_PRICE_UNAVAILABLE', 'assistantRuntime.production.priceUnavailable', 'none'],
  ['BUDGET_PREFLIGHT_FAILED', 'assistantRuntime.production.preflightFailed', 'retry'],
  ['BUDGET_INVALID', 'assistantRuntime.production.invalid', 'none'],
  ['OPERATION_UNKNOWN', 'assistantRuntime.production.unknown', 'none'],
  ['OPERATION_DECLINED', 'assistantRuntime.production.declined', 'none'],
  ['REPAIR_SCOPE', 'assistantRuntime.errors.repairScope', 'none'],

  ['ACCESS_AUTH_REQUIRED CLOUD_AUTH_REQUIRED', 'assistantRuntime.errors.signIn', 'refresh'],
  ['ACCESS_DISABLED ACCESS_CHANGED', 'assistantRuntime.errors.accessChanged', 'refresh'],
  ['ACCESS_', 'assistantRuntime.errors.accessUnavailable', 'refresh'],
  ['CLOUD_PRICE_CHANGED', 'assistantRuntime.errors.priceChanged', 'refresh'],
  ['CLOUD_INSUFFICIENT_CREDITS', 'assistantRuntime.errors.credits', 'topUp'],
  ['CLOUD_UNAVAILABLE', 'assistantRuntime.errors.cloudUnavailable', 'refresh'],
  ['CLOUD_NETWORK_FAILED MODEL_NETWORK_FAILED NETWORK_FAILED', 'assistantRuntime.errors.network', 'retry'],
  ['CLOUD_REQUEST_TOO_LARGE MODEL_CONTEXT_LIMIT', 'assistantRuntime.errors.tooLong', 'none'],

  ['MODEL_CONFIGURATION_REQUIRED', 'assistantRuntime.errors.noModel', 'refresh'],
  ['MODEL_AUTH_FAILED MODEL_PERMISSION_DENIED MODEL_NOT_FOUND', 'assistantRuntime.errors.modelRefused', 'retry'],
  ['MODEL_TOOL_UNSUPPORTED', 'assistantRuntime.errors.noTools', 'retry'],
  ['MODEL_USAGE_LIMIT USAGE_LIMIT', 'assistantRuntime.errors.usageLimit', 'retry'],
  ['MODEL_FAILED TURN_FAILED EMPTY_RESPONSE', 'assistantRuntime.errors.noAnswer', 'retry'],
  ['NOT_AVAILABLE NOT_INSTALLED', 'assistantRuntime.errors.notAvailable', 'refresh'],
  ['AUTH_REQUIRED', 'assistantRuntime.connections.auth', 'retry'],
  ['UPGRADE_REQUIRED PROTOCOL_UNSUPPORTED', 'assistantRuntime.connections.incompatible', 'retry'],
  ['CONNECTION_FAILED DISCONNECTED LAUNCH_FAILED GATEWAY_FAILED', 'assistantRuntime.errors.connection', 'retry'],
  ['TIMEOUT', 'assistantRuntime.errors.timeout', 'retry'],
  ['OUTPUT_LIMIT TURN_LIMIT', 'assistantRuntime.errors.cutOff', 'none'],

  ['BUSY', 'assistantRuntime.errors.busy', 'refresh'],
  ['SESSION_LIMIT', 'assistantRuntime.errors.sessionLimit', 'refresh'],
  ['PERMISSION_EXPIRED', 'assistantRuntime.errors.permissionExpired', 'refresh'],
  ['HISTORY_SAVE_FAILED', 'assistantRuntime.errors.notSaved', 'retry'],
  ['SKILL_', 'assistantRuntime.errors.skills', 'none'],
  ['CONTEXT_CHANGED', 'assistantRuntime.errors.contextChanged', 'none'],
  ['CONTEXT_INVALID', 'assistantRuntime.errors.contextInvalid', 'none'],
  ['INPUT_RANGE', 'assistantRuntime.inputs.rangeError', 'none'],
  ['INPUT_UNSUPPORTED', 'assistantRuntime.inputs.unsupportedError', 'retry'],
  ['INPUT_TOO_MANY_PICTURES', 'assistantRuntime.inputs.picturesError', 'none'],
  ['INPUT_TOO_LARGE', 'assistantRuntime.inputs.sizeError', 'none'],
  ['INPUT_PARSE INPUT_FORMAT', 'assistantRuntime.inputs.parseError', 'none'],
  ['INPUT_', 'assistantRuntime.inputs.unavailableError', 'none'],
]

export function adviceFor(code: string): Advice {
  const row = ADVICE.find(([names]) => names.split(' ').some((name) => code.startsWith(`AGENT_${name}`)))
  return row ? { text: row[1], remedy: row[2] } : { text: 'assistantRuntime.errors.failed', remedy: 'retry' }
}

/** About a turn that the conversation itself reports as unfinished. Nothing else may be retried: it would be paid for again. */
export function adviceForTurn(state: AssistantConversation | null): Advice | undefined {
  if (!state || state.status === 'running') return undefined
  if (state.error) return adviceFor(state.error)
  if (state.status === 'ready' && !state.interrupted) return undefined
  if (state.run?.status === 'budget_exhausted') return adviceFor('AGENT_BUDGET_EXHAUSTED')
  if (state.status === 'failed') return adviceFor('')
  return { text: state.interrupted ? 'assistantRuntime.interrupted' : 'assistantRuntime.stopped', remedy: 'retry' }
}

/** Which limit has ended the turn, and how high it was. */
export function readExhaustedLimit(state: AssistantConversation | null) {
  const run = state?.run
  if (run?.status !== 'budget_exhausted' || !run.exhausted) return undefined
  return { limit: run.exhausted, amount: run.limits[run.exhausted] ?? 0 }
}
