import type { ContentBlock, McpServer } from '@agentclientprotocol/sdk'
import type { AgentConnectOptions, AgentMcpServer, AgentSession } from '../../engine-contract'
import { type AcpOptions, openAcpConnection } from './acp-connection'
import { nameGatewayServer, whileListening } from './agent-process'
import type { DiscoveredAgent } from './discover-agents'

type AcpConnection = Awaited<ReturnType<typeof openAcpConnection>>

/** Greets an agent and ends it again, to learn whether it can be driven. */
export async function probeAcpAgent(agent: DiscoveredAgent, options: AcpOptions, timeoutMs?: number) {
  const connection = await openAcpConnection(agent, options, timeoutMs)
  connection.close()
  const { name, version } = connection.initialized.agentInfo ?? {}
  return { name: name?.slice(0, 120), version: version?.slice(0, 80), mcpTransport: mcpTransportOf(connection) }
}

/** Runs a conversation on an agent of the Agent Client Protocol. It keeps its own shell and file tools beside the studio's. */
export async function connectAcpAgent(agent: DiscoveredAgent, options: AgentConnectOptions): Promise<AgentSession> {
  const connection = await openAcpConnection(agent, options)
  try {
    const mcpServers = [gatewayServer(options.mcp, mcpTransportOf(connection))]
    const opening = connection.peer.request('session/new', { cwd: options.cwd, mcpServers })
    const { sessionId } = await connection.wait(opening)
    connection.ready(sessionId)
    return { send: serveTurns(connection, sessionId, options.instructions), close: connection.close }
  } catch (error) {
    connection.close()
    throw error
  }
}

function serveTurns({ peer, initialized, wait, close }: AcpConnection, sessionId: string, instructions: string): AgentSession['send'] {
  // The protocol has no place for instructions, so they go before the requests until one has been answered.
  let preface = `${instructions}\n\nUser request:\n`
  let isBusy = false
  return async (text, signal, media = []) => {
    signal.throwIfAborted()
    if (media.some(({ type }) => !initialized.agentCapabilities?.promptCapabilities?.[type])) throw new Error('AGENT_INPUT_UNSUPPORTED')
    if (isBusy) throw new Error('AGENT_BUSY')
    isBusy = true
    const prompt: ContentBlock[] = [
      { type: 'text', text: preface + text },
      ...media.map(({ type, mediaType: mimeType, data }) => ({ type, mimeType, data })),
    ]
    const run = () => wait(peer.request('session/prompt', { sessionId, prompt }))
    const { stopReason } = await whileListening(signal, close, run).finally(() => (isBusy = false))
    if (stopReason !== 'end_turn') throw new Error('AGENT_TURN_FAILED')
    preface = ''
  }
}

function mcpTransportOf({ initialized }: AcpConnection): 'http' | 'stdio' {
  return initialized.agentCapabilities?.mcpCapabilities?.http ? 'http' : 'stdio'
}

function gatewayServer({ url, token, stdio }: AgentMcpServer, transport: 'http' | 'stdio'): McpServer {
  const name = nameGatewayServer()
  if (transport === 'http') return { type: 'http', name, url, headers: [{ name: 'Authorization', value: `Bearer ${token}` }] }
  if (!stdio) throw new Error('AGENT_MCP_TRANSPORT_UNAVAILABLE')
  return { name, ...stdio }
}
