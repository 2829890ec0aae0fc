/** Assistants that run in the maker's cloud and may use this computer's production tools. */
export interface RemoteAssistantOverview {
  /** `disabled`: nothing is bound for the account that is signed in. */
  status: 'disabled' | 'connecting' | 'online' | 'offline' | 'expired'
  authenticated: boolean
  workspaceId?: string
  generationMode?: 'local_byok' | 'cloud'
  maxGenerationSubmissions?: number
  shareOutputs?: boolean
  mcpUrl?: string
  expiresAt?: string
  error?: 'secureStorage' | 'httpsRequired' | 'connection' | 'authorization'
  workspaces: { id: string; name: string; kind: string }[]
}

export type RemoteAssistantInput = Required<
  Pick<RemoteAssistantOverview, 'workspaceId' | 'generationMode' | 'maxGenerationSubmissions' | 'shareOutputs'>
>

/** Not every build of the program has them. */
interface RemoteAssistantBridge {
  getRemoteAssistant: () => Promise<RemoteAssistantOverview>
  enableRemoteAssistant: (input: RemoteAssistantInput) => Promise<RemoteAssistantOverview>
  disableRemoteAssistant: () => Promise<RemoteAssistantOverview>
  reconnectRemoteAssistant: () => Promise<RemoteAssistantOverview>
}

export const remoteAssistantQueryKey = ['settings', 'remote-assistant'] as const

const readBridge = () => (window.tovan?.settings ?? {}) as Partial<RemoteAssistantBridge>

/** Without it there is nothing to show of remote assistants, and nothing to ask for. */
export const hasRemoteAssistant = (): boolean => readBridge().getRemoteAssistant !== undefined

function requireMethod<Name extends keyof RemoteAssistantBridge>(name: Name): RemoteAssistantBridge[Name] {
  const method = readBridge()[name]
  if (!method) throw new Error('This program has no remote assistant.')
  return method
}

/** Each answers how things stand afterwards, and rejects where the program lacks the service. */
export const remoteAssistantApi = {
  status: async () => requireMethod('getRemoteAssistant')(),
  enable: async (input: RemoteAssistantInput) => requireMethod('enableRemoteAssistant')(input),
  disable: async () => requireMethod('disableRemoteAssistant')(),
  reconnect: async () => requireMethod('reconnectRemoteAssistant')(),
}
