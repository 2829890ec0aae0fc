import { Readable, Writable } from 'node:stream'
import {
  client,
  type InitializeResponse,
  ndJsonStream,
  PROTOCOL_VERSION,
  RequestError,
  type RequestPermissionRequest,
  type RequestPermissionResponse,
  type SessionNotification,
} from '@agentclientprotocol/sdk'
import { abortable } from '../../access'
import { agentErrorCode } from '../../agent-error'
import type { AgentConnectOptions } from '../../engine-contract'
import { CLIENT_VERSION, launchAgent, terminateAgent } from './agent-process'
import type { DiscoveredAgent } from './discover-agents'

export type AcpOptions = Pick<AgentConnectOptions, 'cwd' | 'signal' | 'network' | 'onEvent' | 'requestPermission'>

const HANDSHAKE_MS = 30_000
const MAX_TITLE_LENGTH = 500
/** The user must be able to read all that they allow. */
const MAX_DETAILS_LENGTH = 8000

/** In a folder that it doesn't trust it drops the gateway without a word. Its folder is new and empty. */
const GEMINI_ENV = { GEMINI_CLI_TRUST_WORKSPACE: 'true' }

/** Starts an agent of the Agent Client Protocol and greets it. The time limit runs until `ready`. */
export async function openAcpConnection(agent: DiscoveredAgent, options: AcpOptions, timeoutMs = HANDSHAKE_MS) {
  options.signal.throwIfAborted()
  if (agent.transport !== 'acp') throw new Error('AGENT_PROTOCOL_UNSUPPORTED')
  const child = launchAgent(agent, options, agent.id === 'gemini' ? GEMINI_ENV : {})
  const ended = new AbortController()
  let sessionId: string | undefined
  const serves = (params: { sessionId: string }) => !ended.signal.aborted && params.sessionId === sessionId

  function report(params: SessionNotification): void {
    const { update } = params
    if (!serves(params)) return
    try {
      if (update.sessionUpdate === 'tool_call') options.onEvent({ type: 'activity', text: update.title })
      if (update.sessionUpdate === 'agent_message_chunk' && update.content.type === 'text') {
        options.onEvent({ type: 'text', text: update.content.text })
      }
    } catch (error) {
      // The library would only log it, and the cut answer would end as a success.
      close(acpError(error).message)
    }
  }

  async function decide(params: RequestPermissionRequest): Promise<RequestPermissionResponse> {
    const { title, kind, rawInput: input, locations } = params.toolCall
    const once = params.options.find((option) => option.kind === 'allow_once')
    const details = JSON.stringify({ kind, input, locations }, null, 2)
    if (once && serves(params) && details.length <= MAX_DETAILS_LENGTH) {
      const asked = options.requestPermission({ title: (title || 'External tool').slice(0, MAX_TITLE_LENGTH), details })
      if (await abortable(asked, ended.signal).catch(() => false)) return { outcome: { outcome: 'selected', optionId: once.optionId } }
    }
    return { outcome: { outcome: 'cancelled' } }
  }

  const connection = client({ name: 'TovanStudio' })
    .onRequest('session/request_permission', ({ params }) => decide(params))
    .onNotification('session/update', ({ params }) => report(params))
    .connect(ndJsonStream(Writable.toWeb(child.stdin), Readable.toWeb(child.stdout)))
  const handshake = setTimeout(close, timeoutMs, 'AGENT_TIMEOUT')
  const disconnect = () => close('AGENT_DISCONNECTED')

  function close(code: string): void {
    if (ended.signal.aborted) return
    ended.abort(new Error(code))
    clearTimeout(handshake)
    options.signal.removeEventListener('abort', disconnect)
    connection.close()
    terminateAgent(child)
  }

  /** Waits for a request, or for the end of the connection. */
  const wait = <Answer>(request: Promise<Answer>) =>
    abortable(request, ended.signal).catch((error: unknown) => Promise.reject(acpError(error)))

  child.on('error', () => close('AGENT_LAUNCH_FAILED')).on('exit', disconnect)
  child.stdin.on('error', disconnect)
  options.signal.addEventListener('abort', disconnect)
  try {
    const clientInfo = { name: 'tovan-studio', version: CLIENT_VERSION }
    const greeting = connection.agent.request<InitializeResponse>('initialize', {
      protocolVersion: PROTOCOL_VERSION,
      clientCapabilities: {},
      clientInfo,
    })
    const initialized = await wait(greeting)
    if (initialized.protocolVersion !== PROTOCOL_VERSION) throw new Error('AGENT_PROTOCOL_UNSUPPORTED')
    const ready = (id: string) => {
      sessionId = id
      clearTimeout(handshake)
    }
    return { peer: connection.agent, initialized, wait, ready, close: disconnect }
  } catch (error) {
    disconnect()
    throw error
  }
}

function acpError(error: unknown): Error {
  if (error instanceof Error && error.message === 'ACP connection closed') return new Error('AGENT_DISCONNECTED')
  if (!(error instanceof RequestError)) return new Error(agentErrorCode(error) ?? 'AGENT_CONNECTION_FAILED')
  if (error.code === RequestError.authRequired().code) return new Error('AGENT_AUTH_REQUIRED')
  const isNotUnderstood = [RequestError.methodNotFound(''), RequestError.invalidParams()].some(({ code }) => code === error.code)
  return new Error(isNotUnderstood ? 'AGENT_PROTOCOL_UNSUPPORTED' : 'AGENT_CONNECTION_FAILED')
}
