import type { McpConnection } from '#bridge/assistant-connections'
import { isRecord, readString, toList, toRecord } from '#schema/record-reading'
import { parseEmbeddedJson } from '../db'
import { normalizeClientName } from './oauth/oauth-rules'

/** Without a name while the client hasn't introduced itself since the start. */
type McpClientActivity = Pick<McpConnection, 'lastSeenAt' | 'guideVersion'> & { clientName?: string }

/** Stands for a client id where the static token was used. */
export const LEGACY_CLIENT = 'legacy'

/** Which agents have used the endpoint since it started. */
export class ClientActivity {
  readonly #byClient = new Map<string, McpClientActivity>()

  /** Only the successful answer to a single request counts. */
  record(clientId: string, request: unknown, answer: unknown): void {
    if (!isRecord(request) || !isRecord(answer) || answer.id !== request.id) return
    if (!isRecord(answer.result) || answer.result.isError === true) return
    const before = this.#byClient.get(clientId)
    const params = toRecord(request.params)
    const { name } = toRecord(params.clientInfo)
    const hasReadGuide = request.method === 'tools/call' && params.name === 'read_production_guide'
    this.#byClient.set(clientId, {
      clientName: name === undefined ? before?.clientName : normalizeClientName(name),
      guideVersion: (hasReadGuide ? readGuideVersion(answer.result.content) : undefined) ?? before?.guideVersion,
      lastSeenAt: Date.now(),
    })
  }

  forget(clientId: string): void {
    this.#byClient.delete(clientId)
  }

  addTo(granted: McpConnection[]): McpConnection[] {
    const connections = granted.map((connection) => {
      const { clientName = connection.clientName, ...activity } = this.#byClient.get(connection.clientId) ?? {}
      return { ...connection, ...activity, clientName }
    })
    const legacy = this.#byClient.get(LEGACY_CLIENT)
    return legacy
      ? [
          ...connections,
          { ...legacy, clientName: normalizeClientName(legacy.clientName), clientId: LEGACY_CLIENT, kind: 'legacy', scopes: [] },
        ]
      : connections
  }
}

function readGuideVersion(content: unknown): string | undefined {
  const item = toList(content).find((candidate) => toRecord(candidate).type === 'text')
  return readString(parseEmbeddedJson(readString(item, 'text') ?? ''), 'version')
}
