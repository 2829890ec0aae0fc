import { isEqual } from '#schema/is-equal'
import { readString, toRecord, toText } from '#schema/record-reading'
import { abortable } from '../../access'
import type { AgentConnectOptions, AgentNetwork, AgentSession } from '../../engine-contract'
import { type AgentAdapter, CLIENT_VERSION, launchAgent, whileListening } from './agent-process'
import { codexNetworkTarget, threadSettings } from './codex-settings'
import { CodexTurn } from './codex-turn'
import { JsonRpcProcess } from './json-rpc-process'

/** Runs a conversation on the app-server of an installed Codex. */
export const codexAdapter: AgentAdapter = {
  async connect(agent, options) {
    const { signal, cwd } = options
    const launch = (network: AgentNetwork | undefined) => {
      signal.throwIfAborted()
      return new JsonRpcProcess(launchAgent({ ...agent, args: agent.args?.length ? agent.args : ['app-server'] }, { cwd, network }))
    }
    let server = launch(options.network)
    const close = () => {
      signal.removeEventListener('abort', close)
      server.close()
    }
    signal.addEventListener('abort', close)
    try {
      let setup = await shakeHands(server, cwd)
      // Only Codex knows where its model is, and it reads the proxy variables once, at its start.
      const network = await networkFor(codexNetworkTarget(setup.config, setup.account), options)
      if (!isEqual(network, options.network)) {
        server.close()
        server = launch(network)
        setup = await shakeHands(server, cwd)
      }
      const threadId = readString((await server.request('thread/start', threadSettings(options, setup.config))).thread, 'id')
      if (!threadId) throw new Error('AGENT_PROTOCOL_UNSUPPORTED')
      return { send: serveTurns(server, threadId, options), close }
    } catch (error) {
      close()
      throw error
    }
  },
}

async function shakeHands(server: JsonRpcProcess, cwd: string) {
  const clientInfo = { name: 'tovan_studio', title: 'TovanStudio', version: CLIENT_VERSION }
  await server.request('initialize', { clientInfo, capabilities: {} })
  server.send({ method: 'initialized', params: {} })
  const { account, requiresOpenaiAuth } = await server.request('account/read', {})
  if (!account && requiresOpenaiAuth !== false) throw new Error('AGENT_AUTH_REQUIRED')
  const { config } = await server.request('config/read', { includeLayers: false, cwd })
  return { account, config: toRecord(config) }
}

async function networkFor(target: string | undefined, options: AgentConnectOptions): Promise<AgentNetwork | undefined> {
  if (!target || !options.resolveNetwork) return options.network
  return abortable(options.resolveNetwork(target), options.signal)
}

function serveTurns(server: JsonRpcProcess, threadId: string, options: AgentConnectOptions): AgentSession['send'] {
  let turn: CodexTurn | undefined
  server.onClose = () => turn?.end('AGENT_DISCONNECTED')
  server.onMessage = (message) => {
    const [method, params] = [toText(message.method), toRecord(message.params)]
    if (method && message.id !== undefined) server.send({ id: message.id, ...refuse(method) })
    else if (params.threadId === threadId) turn?.notify(method, params)
  }

  return async (text, signal, media = []) => {
    if (media.some(({ type }) => type !== 'image')) throw new Error('AGENT_INPUT_UNSUPPORTED')
    if (turn) throw new Error('AGENT_BUSY')
    if (signal.aborted) throw new Error('AGENT_CANCELLED')
    const input = [
      { type: 'text', text },
      ...media.map(({ mediaType, data }) => ({ type: 'image', url: `data:${mediaType};base64,${data}` })),
    ]
    const run = () =>
      new Promise<void>((resolve, reject) => {
        turn = new CodexTurn(
          (event) => options.onEvent(event),
          (code) => (code ? reject(new Error(code)) : resolve()),
        )
        server.request('turn/start', { threadId, input }).catch(reject)
      })
    await whileListening(signal, server.close, run).finally(() => (turn = undefined))
  }
}

/** Codex has nothing to ask for: all that it may do goes through the gateway. */
function refuse(method: string): object {
  if (method.endsWith('requestApproval')) return { result: { decision: 'decline' } }
  return { error: { code: -32601, message: 'Unsupported host request' } }
}
