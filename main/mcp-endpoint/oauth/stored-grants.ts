import { isOneOf, isRecord, type JsonRecord } from '#schema/record-reading'
import { MCP_OAUTH_SCOPES, type McpScope } from '../scopes'
import { normalizeClientName, validateRedirectUri } from './oauth-rules'

export interface McpOAuthClient {
  client_id: string
  client_name: string
  redirect_uris: string[]
  token_endpoint_auth_method: 'none'
}

export interface Grant {
  clientId: string
  scopes: McpScope[]
  resource: string
  /** Milliseconds since the epoch. */
  expiresAt: number
}

/** What outlives a restart. Tokens are known by their hashes only. */
export interface Grants {
  clients: Map<string, McpOAuthClient>
  accessTokens: Map<string, Grant & { refreshToken: string }>
  refreshTokens: Map<string, Grant>
  directTokens: Map<string, Grant & { clientName: string }>
}

export const MAX_CLIENTS = 256
const MAX_TOKENS = 4096
const HASH = /^[0-9a-f]{64}$/

export function noGrants(): Grants {
  return { clients: new Map(), accessTokens: new Map(), refreshTokens: new Map(), directTokens: new Map() }
}

/** A client that only registered is not worth keeping. */
export function writeSnapshot({ clients, accessTokens, refreshTokens, directTokens }: Grants, resourceUrl: string): string {
  const authorized = new Set([...refreshTokens.values()].map(({ clientId }) => clientId))
  return JSON.stringify({
    version: 1,
    resourceUrl,
    clients: [...clients].filter(([id]) => authorized.has(id)),
    accessTokens: [...accessTokens],
    refreshTokens: [...refreshTokens],
    directTokens: [...directTokens],
  })
}

/** Nothing of a snapshot that was made for another address, or in which anything is wrong. */
export function readSnapshot(snapshot: unknown, resourceUrl: string): Grants {
  if (!isRecord(snapshot) || snapshot.version !== 1 || snapshot.resourceUrl !== resourceUrl) return noGrants()
  try {
    return readGrants(snapshot, resourceUrl)
  } catch {
    return noGrants()
  }
}

function readGrants(snapshot: JsonRecord, resource: string): Grants {
  const grants = noGrants()
  const readGrant = (hash: string, { clientId, scopes, expiresAt, ...grant }: JsonRecord): Grant => {
    demand(HASH.test(hash) && typeof clientId === 'string' && grant.resource === resource)
    demand(typeof expiresAt === 'number' && Array.isArray(scopes) && scopes.every((scope) => isOneOf(MCP_OAUTH_SCOPES, scope)))
    return { clientId, scopes, resource, expiresAt }
  }
  const isLive = ({ expiresAt }: Grant) => expiresAt > Date.now()

  const directIds = new Set<string>()
  for (const [hash, entry] of readPairs(snapshot.directTokens ?? [], MAX_CLIENTS)) {
    const grant = readGrant(hash, entry)
    demand(/^direct-[\w-]{16}$/.test(grant.clientId) && !directIds.has(grant.clientId))
    demand(typeof entry.clientName === 'string' && grant.scopes.length > 0)
    directIds.add(grant.clientId)
    if (isLive(grant)) grants.directTokens.set(hash, { ...grant, clientName: normalizeClientName(entry.clientName) })
  }
  for (const [id, { client_id, client_name, redirect_uris, token_endpoint_auth_method }] of readPairs(snapshot.clients, MAX_CLIENTS)) {
    demand(client_id === id && typeof client_name === 'string' && Array.isArray(redirect_uris) && token_endpoint_auth_method === 'none')
    grants.clients.set(id, {
      client_id: id,
      client_name: normalizeClientName(client_name),
      redirect_uris: redirect_uris.map(validateRedirectUri),
      token_endpoint_auth_method,
    })
  }
  for (const [hash, entry] of readPairs(snapshot.refreshTokens, MAX_TOKENS)) {
    const grant = readGrant(hash, entry)
    demand(grants.clients.has(grant.clientId))
    if (isLive(grant)) grants.refreshTokens.set(hash, grant)
  }
  for (const [hash, { refreshToken, ...entry }] of readPairs(snapshot.accessTokens, MAX_TOKENS)) {
    const grant = readGrant(hash, entry)
    demand(grants.clients.has(grant.clientId) && typeof refreshToken === 'string' && HASH.test(refreshToken))
    if (isLive(grant) && grants.refreshTokens.has(refreshToken)) grants.accessTokens.set(hash, { ...grant, refreshToken })
  }
  return grants
}

function readPairs(list: unknown, limit: number): [string, JsonRecord][] {
  demand(Array.isArray(list) && list.length <= limit)
  demand(list.every((pair) => Array.isArray(pair) && typeof pair[0] === 'string' && isRecord(pair[1])))
  return list as [string, JsonRecord][]
}

function demand(condition: boolean): asserts condition {
  if (!condition) throw new Error('The stored authorizations are damaged.')
}
