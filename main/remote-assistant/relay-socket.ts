import type { Agent } from 'node:http'
import WebSocket from 'ws'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { type RemoteAssistantRegistration, requireSocketUrl } from './relay-api'

export interface RemoteMcpCommand {
  id: string
  tool_name: string
  request_digest: string
  arguments: JsonRecord
  scopes: string[]
  deadline: string
  agent_session_id: string
}

interface SocketListener {
  onOpen(): void
  onHeartbeat(): void
  onCommand(command: RemoteMcpCommand): void
  /** `isRefused`: the authorization is gone, and another attempt is of no use. */
  onClose(isRefused: boolean): void
}

const HEARTBEAT_MS = 30_000
const POLICY_VIOLATION = 1008

/** The line on which the cloud pushes commands. Answers what ends it, after which the listener hears nothing more. */
export function openRelaySocket(registration: RemoteAssistantRegistration, agent: Agent | undefined, listener: SocketListener): () => void {
  const socket = new WebSocket(requireSocketUrl(registration), 'tovan.remote.v1', {
    agent,
    headers: { Authorization: `Bearer ${registration.credential.device_token}` },
    perMessageDeflate: false,
    maxPayload: 1024 * 1024,
    handshakeTimeout: 10_000,
  })
  let heartbeat: NodeJS.Timeout | undefined
  let isRefused = false
  const beat = () => socket.send(JSON.stringify({ type: 'heartbeat' }))

  socket.on('unexpected-response', (_request, response) => {
    isRefused = response.statusCode === 401 || response.statusCode === 403
    response.resume()
    socket.terminate()
  })
  socket.on('open', () => {
    beat()
    heartbeat = setInterval(() => {
      beat()
      listener.onHeartbeat()
    }, HEARTBEAT_MS).unref()
    listener.onOpen()
  })
  socket.on('message', (data: Buffer) => {
    if (isRefused) return
    try {
      const command = readCommand(JSON.parse(data.toString()), registration)
      if (command) listener.onCommand(command)
    } catch {
      isRefused = true
      socket.close(POLICY_VIOLATION)
    }
  })
  socket.on('close', (code) => {
    clearInterval(heartbeat)
    listener.onClose(isRefused || code === POLICY_VIOLATION)
  })
  // The close that follows tells of it.
  socket.on('error', () => {})
  return () => {
    clearInterval(heartbeat)
    socket.removeAllListeners('close').removeAllListeners('message').terminate()
  }
}

function readCommand(message: unknown, { credential, input }: RemoteAssistantRegistration): RemoteMcpCommand | undefined {
  if (!isRecord(message) || message.type === 'heartbeat') return undefined
  const { command } = message
  const isValid =
    message.type === 'command' &&
    isRecord(command) &&
    command.device_id === credential.device.id &&
    command.workspace_id === input.workspaceId &&
    command.generation_mode === input.generationMode &&
    isRecord(command.arguments) &&
    Array.isArray(command.scopes) &&
    [command.id, command.tool_name, command.agent_session_id, command.deadline, ...command.scopes].every(
      (text) => typeof text === 'string',
    ) &&
    /^[0-9a-f]{64}$/.test(String(command.request_digest)) &&
    !Number.isNaN(Date.parse(String(command.deadline)))
  if (!isValid) throw new Error('REMOTE_INVALID_MESSAGE')
  return command as unknown as RemoteMcpCommand
}
