import { join } from 'node:path'
import type { McpConnectionInfo } from '#bridge/assistant-connections'
import { SecureFile, type SecureStrings } from '../platform/secure-strings'
import { generationConcurrency, getMcpConnectionInfo, LegacyToken, resolveMcpServerConfig } from './endpoint-config'
import { type McpEndpointHandle, type McpEndpointOptions, startMcpHttpServer } from './mcp-http-server'

interface Deps extends Pick<McpEndpointOptions, 'buildServer' | 'confirmAuthorization'> {
  userDataFolder: string
  secureStrings: SecureStrings
  env: NodeJS.ProcessEnv
}

/** The endpoint as a service of the studio, which runs on without it when it cannot start. */
export class LocalMcpEndpoint {
  readonly #deps: Deps
  readonly #token: LegacyToken
  #handle: McpEndpointHandle | undefined

  constructor(deps: Deps) {
    this.#deps = deps
    this.#token = new LegacyToken(deps.userDataFolder, deps.secureStrings, deps.env)
  }

  /** Nothing while it doesn't run. */
  get handle(): McpEndpointHandle | undefined {
    return this.#handle
  }

  async start(): Promise<void> {
    if (this.#handle) return
    const { env, userDataFolder, secureStrings, buildServer, confirmAuthorization } = this.#deps
    const config = resolveMcpServerConfig(env)
    if (!config.enabled) return console.info('[mcp] disabled (TOVAN_MCP_ENABLED=0)')
    try {
      const token = await this.#token.resolveToken()
      const file = new SecureFile(join(userDataFolder, 'mcp-oauth.enc'), secureStrings)
      const persistence = (await file.isAvailable()) ? file : undefined
      this.#handle = await startMcpHttpServer({ ...config, token, buildServer, confirmAuthorization, persistence })
      const details = `generation concurrency: ${generationConcurrency(env)}, token file: ${this.#token.filePath}`
      console.info(`[mcp] listening on ${this.#handle.url} (${details})`)
    } catch (error) {
      console.error('[mcp] failed to start:', error)
    }
  }

  async stop(): Promise<void> {
    const handle = this.#handle
    this.#handle = undefined
    await handle?.close().catch((error) => console.error('[mcp] error during shutdown:', error))
  }

  async connectionInfo(): Promise<McpConnectionInfo> {
    return getMcpConnectionInfo(this.#deps.env, await this.#token.resolveToken(), this.#token.filePath)
  }
}
