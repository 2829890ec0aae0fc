import { randomBytes } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { McpConnectionInfo } from '#bridge/assistant-connections'
import { migrateLegacyFileIfMissing } from '../earlier-stores'
import { createQueue } from '../platform/private-files'
import { SecureFile, type SecureStrings } from '../platform/secure-strings'

export type McpServerConfig = Pick<McpConnectionInfo, 'enabled' | 'host' | 'port' | 'path'>

const DEFAULT_HOST = '127.0.0.1'
const DEFAULT_PORT = 8787
const DEFAULT_PATH = '/mcp'
const DEFAULT_GENERATION_CONCURRENCY = 7
const MAX_GENERATION_CONCURRENCY = 16
/** Earlier versions kept the token there, in the clear. */
const PLAIN_TOKEN_FILE = 'mcp-token'

export function resolveMcpServerConfig(env: NodeJS.ProcessEnv): McpServerConfig {
  const path = env.TOVAN_MCP_PATH?.trim() || DEFAULT_PATH
  return {
    enabled: env.TOVAN_MCP_ENABLED !== '0',
    host: env.TOVAN_MCP_HOST?.trim() || DEFAULT_HOST,
    port: positiveInteger(env.TOVAN_MCP_PORT) ?? DEFAULT_PORT,
    path: path.startsWith('/') ? path : `/${path}`,
  }
}

/** How many generations of agents run at once. */
export function generationConcurrency(env: NodeJS.ProcessEnv): number {
  return Math.min(positiveInteger(env.TOVAN_MCP_GENERATION_CONCURRENCY) ?? DEFAULT_GENERATION_CONCURRENCY, MAX_GENERATION_CONCURRENCY)
}

/** Fails for a host that other machines could reach. */
export function endpointUrl({ host, port, path }: Omit<McpServerConfig, 'enabled'>): string {
  return `http://${loopbackAuthority(host)}:${port}${path}`
}

function loopbackAuthority(host: string): string {
  const name = host.toLowerCase()
  if (name === '::1' || name === '[::1]') return '[::1]'
  if (name === '127.0.0.1' || name === 'localhost') return name
  throw new Error('TOVAN_MCP_HOST must be 127.0.0.1, localhost or ::1.')
}

/** The one static token, which opens every tool. */
export class LegacyToken {
  readonly #env: NodeJS.ProcessEnv
  readonly #file: SecureFile
  readonly #plainPath: string
  readonly #inTurn = createQueue()
  /** Stands in for the file on a machine without a keychain. */
  #ofThisRun: string | undefined

  constructor(userDataFolder: string, secureStrings: SecureStrings, env: NodeJS.ProcessEnv) {
    this.#env = env
    this.#file = new SecureFile(join(userDataFolder, 'mcp-token.enc'), secureStrings)
    this.#plainPath = join(userDataFolder, PLAIN_TOKEN_FILE)
  }

  get filePath(): string {
    return this.#file.path
  }

  async resolveToken(): Promise<string> {
    return this.#env.TOVAN_MCP_TOKEN?.trim() || this.#inTurn(() => this.#readOrCreate())
  }

  async #readOrCreate(): Promise<string> {
    const canEncrypt = await this.#file.isAvailable()
    const stored = canEncrypt && (await this.#file.read().catch(() => undefined))?.trim()
    if (stored) return stored
    migrateLegacyFileIfMissing(this.#plainPath, PLAIN_TOKEN_FILE)
    const plain = (await readFile(this.#plainPath, 'utf8').catch(() => '')).trim()
    if (!canEncrypt) return plain || (this.#ofThisRun ??= newToken())
    const token = plain || newToken()
    await this.#file.write(token)
    await rm(this.#plainPath, { force: true })
    return token
  }
}

export function getMcpConnectionInfo(env: NodeJS.ProcessEnv, token: string, tokenFilePath: string): McpConnectionInfo {
  const config = resolveMcpServerConfig(env)
  const url = endpointUrl(config)
  const isFromEnvironment = Boolean(env.TOVAN_MCP_TOKEN?.trim())
  const authorizationHeader = `Authorization: Bearer ${token}`
  return {
    ...config,
    token,
    generationConcurrency: generationConcurrency(env),
    url,
    tokenFilePath,
    tokenSource: isFromEnvironment ? 'environment' : 'file',
    tokenSourceName: isFromEnvironment ? 'TOVAN_MCP_TOKEN' : tokenFilePath,
    authorizationHeader,
    claudeCodeCommand: `claude mcp add --transport http tovan-studio ${url} --header "${authorizationHeader}"`,
    workbuddyCommand: `codebuddy mcp add --scope user --transport http tovan-studio ${url}`,
  }
}

const newToken = () => randomBytes(24).toString('hex')

function positiveInteger(text = ''): number | undefined {
  const value = Number.parseInt(text, 10)
  return value > 0 ? value : undefined
}
