import type { LocalStore } from '../../store'
import { abortable } from '../access'
import { agentErrorCode } from '../agent-error'
import type { AssistantMediaPart } from '../engine-contract'
import { runDeadline, type StudioHarness } from '../harness/studio-harness'
import type { AssistantInputCache } from '../inputs'
import type { AdmittedTurn } from './admit-turn'
import type { EngineConnection, LiveAssistantConversation } from './live-conversation'
import { followProduction } from './production-follow-up'
import { interruptOperations } from './restored-state'

interface Deps {
  store: LocalStore
  inputCache: Pick<AssistantInputCache, 'prepare'>
  assertAllowed(): void
  connect(entry: LiveAssistantConversation): Promise<EngineConnection>
}

/** What earlier requests carried may not fit, or be nothing for this engine. The history names it, so the turn goes on without. */
const INPUT_REFUSALS = new Set<string | undefined>([
  'AGENT_MODEL_CONTEXT_LIMIT',
  'AGENT_CLOUD_REQUEST_TOO_LARGE',
  'AGENT_INPUT_UNSUPPORTED',
])
const WATCHDOG_TICK_MS = 1000
const IDLE_LIMIT_MS = 600_000
const TURN_LIMIT_MS = 3_600_000

/** Carries a turn to its end. It never fails: its outcome is the conversation's status. */
export async function runTurn(deps: Deps, turn: AdmittedTurn): Promise<void> {
  const { entry } = turn
  const { state, signal } = entry
  let verdict: string | undefined
  const watchdog = setInterval(() => {
    if (signal.aborted) return
    verdict = reasonToEnd(deps, entry)
    if (verdict) entry.abort()
  }, WATCHDOG_TICK_MS)
  try {
    await abortable(converse(deps, turn), signal)
    signal.throwIfAborted()
    state.status = 'ready'
  } catch (error) {
    // Being stopped is no failure, whatever the engine makes of it.
    fail(entry, signal.aborted ? verdict : (agentErrorCode(error) ?? unexpected(error)))
  }
  clearInterval(watchdog)
  delete state.activity
  delete state.phase
  entry.resolvePermission(false)
  state.updatedAt = Date.now()
  entry.persist()
  if (signal.aborted) await entry.release()
}

async function converse(deps: Deps, { entry, prompt, input, recoveredInput }: AdmittedTurn): Promise<void> {
  const { state, signal } = entry
  const { store } = deps
  const startedAt = Date.now()
  const prepare = (manifest: typeof input) => deps.inputCache.prepare(store, state.projectId, manifest, signal)
  const recovered = recoveredInput && (await prepare(recoveredInput).catch(() => undefined))
  const { text, media, cacheHit } = recovered ?? (await prepare(input))
  signal.throwIfAborted()
  const preparedAt = Date.now()
  const isConnected = entry.connection !== undefined
  const { session, harness } = entry.connection ?? (await deps.connect(entry))
  signal.throwIfAborted()
  harness.recordTiming('input.prepared', { milliseconds: preparedAt - startedAt, mediaParts: media.length, cacheHit })
  if (!isConnected) harness.recordTiming('engine.connected', { engine: state.engine, milliseconds: Date.now() - preparedAt })

  const send = async (words: string, parts: AssistantMediaPart[] = []) => {
    entry.onEvent({ type: 'status', phase: 'thinking' })
    if (state.engine !== 'builtin') recordExternalInput(harness, words)
    await session.send(words, signal, parts)
    signal.throwIfAborted()
  }
  try {
    await send(prompt + text, media)
  } catch (error) {
    const answer = state.messages.at(-1)
    const hasBegun = Boolean(answer?.text || answer?.operations?.length)
    if (!recovered || hasBegun || !INPUT_REFUSALS.has(agentErrorCode(error))) throw error
    const own = await prepare(input)
    await send(prompt + own.text, own.media)
  }
  if (!state.messages.at(-1)?.text.trim()) throw new Error('AGENT_EMPTY_RESPONSE')
  const run = harness.run()
  if (!run.goal) run.status = 'needs_attention'
  else {
    await followProduction(store, harness, signal, (repair) => {
      entry.onEvent({ type: 'text', text: '\n\n' })
      return send(repair)
    })
  }
}

/** What a local agent spends on a prompt cannot be seen from here; the prompt itself counts as one call. */
function recordExternalInput(harness: StudioHarness, prompt: string): void {
  const { journal, state } = harness
  const reservation = harness.reserveText(0, 0)
  const sourceId = journal.put({ prompt, engine: state.engine })
  journal.append('external.host_input', {
    requestId: harness.run().requestId,
    reservation,
    sourceId,
    usage: 'engine_internal_usage_unavailable',
  })
}

function reasonToEnd(deps: Deps, { state, lastProgressAt }: LiveAssistantConversation): string | undefined {
  try {
    deps.assertAllowed()
  } catch {
    return 'AGENT_ACCESS_DISABLED'
  }
  const now = Date.now()
  if (state.run && now > runDeadline(state.run)) {
    state.run.exhausted = 'minutes'
    return 'AGENT_BUDGET_EXHAUSTED'
  }
  const isWaiting = state.permission !== undefined || state.phase === 'tool' || state.run?.status === 'waiting'
  const isIdle = !isWaiting && now - lastProgressAt > IDLE_LIMIT_MS
  return isIdle || now - (state.startedAt ?? now) > TURN_LIMIT_MS ? 'AGENT_TIMEOUT' : undefined
}

/** Every failure ends the connection; the next turn tells a new engine the history. */
function fail(entry: LiveAssistantConversation, code: string | undefined): void {
  const { state, signal } = entry
  const wasStopped = signal.aborted && (code === undefined || code === 'AGENT_ACCESS_DISABLED')
  state.status = wasStopped ? 'stopped' : 'failed'
  state.error = code
  if (state.run) state.run.status = code === 'AGENT_BUDGET_EXHAUSTED' ? 'budget_exhausted' : signal.aborted ? 'stopped' : 'needs_attention'
  entry.abort()
  interruptOperations(state)
}

function unexpected(error: unknown): string {
  console.error('[TovanStudio][assistant] A turn failed.', error)
  return 'AGENT_CONNECTION_FAILED'
}
