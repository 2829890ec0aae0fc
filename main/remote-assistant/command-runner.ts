import { type LocalStore, withDesktopExecutionScope } from '../store'
import { errorResult } from './desktop-boundary'
import { commandPath, postAsDevice, RelayRefusal, type RemoteAssistantRegistration } from './relay-api'
import type { RemoteMcpCommand } from './relay-socket'
import { listSubmissions, RemoteArgumentError, type RemoteToolSet } from './remote-tools'

export interface CommandContext {
  store: LocalStore
  fetch: typeof fetch
  registration: RemoteAssistantRegistration
  tools: RemoteToolSet
  /** Whether that registration still holds, for the account that is signed in. */
  isCurrent(): boolean
}

const MAX_RESULT_BYTES = 900 * 1024
const TEXTS = {
  unknownTool:
    'This desktop version or authorization cannot execute the requested tool. Renew the desktop connection and assistant authorization.',
  notStarted:
    'Desktop validation or authorization failed before execution. Check the grant, route, generation allowance, and current quote.',
  failed: 'The desktop operation failed. Recover the existing command and task before creating another generation.',
  tooLarge: 'The result exceeds the remote message limit. Read a smaller selection or share an artifact.',
  uncertain:
    'The desktop could not confirm this execution receipt. Recover existing command/task records in TovanStudio before requesting another generation.',
}

/** Prices the command, claims it in the cloud and in the ledger, runs it once, and delivers its result. */
export async function executeCommand(context: CommandContext, command: RemoteMcpCommand): Promise<void> {
  const { store, registration, tools } = context
  const { id, tool_name: name, request_digest: requestDigest } = command
  const post = (action: string, body: object) => postAsDevice(context.fetch, registration, commandPath(id, action), body)
  const reject = async (text: string) => {
    await post('reject', { result: errorResult(text) }).catch(() => {})
  }
  const tool = tools.catalog.find((entry) => entry.name === name)
  if (!tool?.scopes.every((scope) => command.scopes.includes(scope))) return reject(TEXTS.unknownTool)

  let isClaimed = false
  try {
    const args = tools.prepare(name, command.arguments)
    const { credits, caps } = await tools.quote(name, args)
    await post('claim', { request_digest: requestDigest, estimated_credits: credits })
    isClaimed = true
    if (!context.isCurrent()) return
    const { workspaceId, maxGenerationSubmissions } = registration.input
    const scope = { ownerId: registration.ownerId, workspaceId, remoteCommandId: id, remoteCreditCap: caps[0], remoteCreditCaps: caps }
    await withDesktopExecutionScope(scope, async () => {
      const isNew = store.remoteCommands.claimRemoteCommand({
        ...{ id, workspaceId, requestDigest, maxGenerationSubmissions },
        deviceId: registration.credential.device.id,
        agentSessionId: command.agent_session_id,
        generationSubmissions: tool.scopes.includes('tovan.generate') ? listSubmissions(name, args).length : 0,
      })
      if (!isNew) return
      const result = JSON.stringify(await tools.call(name, args).catch(() => errorResult(TEXTS.failed)))
      store.remoteCommands.completeRemoteCommand(
        id,
        Buffer.byteLength(result) > MAX_RESULT_BYTES ? JSON.stringify(errorResult(TEXTS.tooLarge)) : result,
      )
    })
  } catch (error) {
    if (!isClaimed) await reject(error instanceof RemoteArgumentError ? `${TEXTS.notStarted} ${error.message}` : TEXTS.notStarted)
    else if (context.isCurrent())
      await post('result', { outcome: 'uncertain', result: { content: [{ type: 'text', text: TEXTS.uncertain }] } }).catch(() => {})
  }
  await flushResults(context)
}

/** What cannot be sent now waits for the next pass. */
export async function flushResults(context: CommandContext): Promise<void> {
  const { store, registration } = context
  if (!context.isCurrent()) return
  for (const { id, result, outcome } of store.remoteCommands.listRemoteCommandOutbox(registration.credential.device.id)) {
    if (!context.isCurrent()) return
    try {
      await postAsDevice(context.fetch, registration, commandPath(id, 'result'), { result: JSON.parse(result), outcome })
    } catch (error) {
      // A result that the cloud will never take must not hold back those behind it.
      if (!(error instanceof RelayRefusal && [400, 404, 409, 410, 413, 422].includes(error.status))) return
    }
    store.remoteCommands.markRemoteCommandDelivered(id)
  }
}
