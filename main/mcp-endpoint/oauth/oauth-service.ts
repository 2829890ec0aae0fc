import type { McpConnection } from '#bridge/assistant-connections'
import type { JsonRecord } from '#schema/record-reading'
import { sha256Hex as tokenHash } from '../../db'
import type { SecureFile } from '../../platform/secure-strings'
import { MCP_OAUTH_SCOPES, type McpScope } from '../scopes'
import {
  assertTokenResource,
  isSameRedirect,
  McpOAuthError,
  normalizeClientName,
  parseScopes,
  pkceChallenge,
  randomToken,
  requireParam,
  validateRedirectUri,
} from './oauth-rules'
import { type Grant, MAX_CLIENTS, type McpOAuthClient, noGrants, readSnapshot, writeSnapshot } from './stored-grants'

export interface McpConsentRequest {
  clientName: string
  redirectUri: string
  scopes: McpScope[]
  persistentAuthorization: boolean
}

/** True only when the user allows it. */
export type ConfirmAuthorization = (request: McpConsentRequest) => Promise<boolean>

interface AuthorizationCode extends Grant {
  codeChallenge: string
  redirectUri: string
}

const DAY_MS = 86_400_000
const ACCESS_TOKEN_TTL_SECONDS = 3600
const REFRESH_TOKEN_TTL_MS = 30 * DAY_MS
const DIRECT_TOKEN_TTL_MS = 30 * DAY_MS
/** Covers the user's answer in the consent dialog. */
const AUTHORIZATION_TTL_MS = 600_000

/** The endpoint's own OAuth server: public clients, codes with PKCE, rotating refresh tokens, and the user's consent to each. */
export class LocalMcpOAuthService {
  readonly issuerUrl: string
  readonly resourceUrl: string
  readonly resourceMetadataUrl: string
  readonly #confirm: ConfirmAuthorization
  readonly #persistence: SecureFile | undefined
  readonly #codes = new Map<string, AuthorizationCode>()
  #grants = noGrants()
  #approvalInProgress = false

  constructor(resourceUrl: string, confirm: ConfirmAuthorization = async () => false, persistence?: SecureFile) {
    const url = new URL(resourceUrl)
    this.issuerUrl = url.origin
    this.resourceUrl = url.href
    this.resourceMetadataUrl = `${url.origin}/.well-known/oauth-protected-resource${url.pathname}`
    this.#confirm = confirm
    this.#persistence = persistence
  }

  /** Before the first request is served. */
  async restore(): Promise<void> {
    try {
      const text = await this.#persistence?.read()
      if (text !== undefined) this.#grants = readSnapshot(JSON.parse(text), this.resourceUrl)
    } catch {
      console.warn('[mcp] Stored connection authorization could not be read; reconnect the assistant.')
    }
  }

  registerClient({ redirect_uris, client_name, token_endpoint_auth_method = 'none' }: JsonRecord): McpOAuthClient {
    if (!Array.isArray(redirect_uris) || redirect_uris.length === 0) {
      throw new McpOAuthError('invalid_client_metadata', 'redirect_uris must be a non-empty array.')
    }
    if (token_endpoint_auth_method !== 'none') {
      throw new McpOAuthError('invalid_client_metadata', 'Local MCP dynamic clients must use token_endpoint_auth_method=none.')
    }
    const client: McpOAuthClient = {
      client_id: randomToken(18),
      client_name: normalizeClientName(client_name),
      redirect_uris: redirect_uris.map(validateRedirectUri),
      token_endpoint_auth_method,
    }
    if (this.#grants.clients.size >= MAX_CLIENTS) throw new McpOAuthError('temporarily_unavailable', 'Too many registered assistants.', 429)
    this.#grants.clients.set(client.client_id, client)
    return client
  }

  /** Asks the user, and answers the client's address with the outcome. A request that is wrong is not sent there. */
  async authorize(params: URLSearchParams): Promise<string> {
    const { pending, clientName } = this.#beginAuthorization(params)
    const { redirectUri, scopes, clientId } = pending
    if (this.#approvalInProgress) throw new McpOAuthError('temporarily_unavailable', 'A desktop authorization is already pending.', 409)
    this.#approvalInProgress = true
    const consent = { clientName, redirectUri, scopes: [...scopes], persistentAuthorization: this.#persistence !== undefined }
    const isAllowed = await this.#confirm(consent).catch(() => false)
    this.#approvalInProgress = false

    const redirect = new URL(redirectUri)
    const state = params.get('state')
    if (state) redirect.searchParams.set('state', state)
    if (isAllowed && pending.expiresAt > Date.now() && this.#grants.clients.has(clientId)) {
      const code = randomToken(24)
      this.#codes.set(code, pending)
      redirect.searchParams.set('code', code)
    } else {
      redirect.searchParams.set('error', 'access_denied')
      redirect.searchParams.set('error_description', 'The user denied TovanStudio access.')
    }
    return redirect.href
  }

  async exchangeToken(params: URLSearchParams) {
    this.#pruneExpired()
    const grantType = requireParam(params, 'grant_type')
    // By that answer a client that was revoked, or forgotten over a restart, knows to register again.
    if (!this.#grants.clients.has(requireParam(params, 'client_id')))
      throw new McpOAuthError('invalid_client', 'Unknown OAuth client.', 401)
    if (grantType === 'authorization_code') return this.#issueTokens(this.#redeemCode(params))
    if (grantType === 'refresh_token') return this.#issueTokens(this.#redeemRefreshToken(params))
    throw new McpOAuthError('unsupported_grant_type', 'Only authorization_code and refresh_token are supported.')
  }

  verifyAccessToken(token: string): Grant | undefined {
    this.#pruneExpired()
    const hash = tokenHash(token)
    return this.#grants.directTokens.get(hash) ?? this.#grants.accessTokens.get(hash)
  }

  /** Holds every scope. Only the settings page asks for one; no route does. */
  async createDirectAccessGrant(): Promise<{ clientId: string; token: string; expiresAt: number }> {
    this.#pruneExpired()
    const { directTokens } = this.#grants
    if (directTokens.size >= MAX_CLIENTS) throw new Error('Too many connection grants; revoke an unused grant first.')
    const [token, clientId, expiresAt] = [randomToken(32), `direct-${randomToken(12)}`, Date.now() + DIRECT_TOKEN_TTL_MS]
    const clientName = normalizeClientName(undefined)
    directTokens.set(tokenHash(token), { clientId, clientName, resource: this.resourceUrl, scopes: [...MCP_OAUTH_SCOPES], expiresAt })
    await this.#persist().catch((cause) => {
      directTokens.delete(tokenHash(token))
      throw new Error('Unable to save connection authorization.', { cause })
    })
    return { clientId, token, expiresAt }
  }

  revokeToken(token: string): Promise<void> {
    this.#revokeTokenHash(tokenHash(token))
    return this.#persist()
  }

  revokeClient(clientId: string): Promise<void> {
    this.#removeWhere((grant) => grant.clientId === clientId)
    this.#grants.clients.delete(clientId)
    return this.#persist()
  }

  listConnections(): McpConnection[] {
    this.#pruneExpired()
    const { clients, refreshTokens, directTokens } = this.#grants
    const authorized = [...clients.values()].flatMap(({ client_id: clientId, client_name: clientName }): McpConnection[] => {
      const held = [...refreshTokens.values()].filter((grant) => grant.clientId === clientId)
      if (held.length === 0) return []
      const scopes = [...new Set(held.flatMap((grant) => grant.scopes))]
      return [{ clientId, clientName, kind: 'oauth', scopes, expiresAt: Math.max(...held.map((grant) => grant.expiresAt)) }]
    })
    const direct = [...directTokens.values()].map(({ resource: _resource, ...grant }) => ({ ...grant, kind: 'direct' as const }))
    return [...authorized, ...direct]
  }

  #beginAuthorization(params: URLSearchParams): { pending: AuthorizationCode; clientName: string } {
    const invalid = (message: string) => new McpOAuthError('invalid_request', message)
    const client = this.#grants.clients.get(requireParam(params, 'client_id'))
    if (!client) throw new McpOAuthError('unauthorized_client', 'Unknown OAuth client.', 401)
    if (params.get('response_type') !== 'code')
      throw new McpOAuthError('unsupported_response_type', 'Only response_type=code is supported.')
    const redirectUri = requireParam(params, 'redirect_uri')
    if (!client.redirect_uris.some((registered) => isSameRedirect(registered, redirectUri)))
      throw invalid('redirect_uri does not match the registered client.')
    if (params.get('code_challenge_method') !== 'S256') throw invalid('PKCE code_challenge_method must be S256.')
    const codeChallenge = requireParam(params, 'code_challenge')
    if (!/^[\w-]{43}$/.test(codeChallenge)) throw invalid('Invalid PKCE code_challenge.')
    assertTokenResource(params, this.resourceUrl)
    const grant = { clientId: client.client_id, scopes: parseScopes(params.get('scope')), resource: this.resourceUrl }
    return {
      pending: { ...grant, codeChallenge, redirectUri, expiresAt: Date.now() + AUTHORIZATION_TTL_MS },
      clientName: client.client_name,
    }
  }

  #redeemCode(params: URLSearchParams): Grant {
    const invalid = (message: string) => new McpOAuthError('invalid_grant', message)
    const code = requireParam(params, 'code')
    const clientId = requireParam(params, 'client_id')
    const redirectUri = requireParam(params, 'redirect_uri')
    const verifier = requireParam(params, 'code_verifier')
    if (!/^[\w.~-]{43,128}$/.test(verifier)) throw invalid('Invalid PKCE code_verifier.')
    const grant = this.#codes.get(code)
    if (grant?.clientId !== clientId || grant.redirectUri !== redirectUri)
      throw invalid('Authorization code is invalid, expired, or already used.')
    assertTokenResource(params, grant.resource)
    if (pkceChallenge(verifier) !== grant.codeChallenge) throw invalid('PKCE verification failed.')
    this.#codes.delete(code)
    return grant
  }

  #redeemRefreshToken(params: URLSearchParams): Grant {
    const hash = tokenHash(requireParam(params, 'refresh_token'))
    const clientId = requireParam(params, 'client_id')
    const grant = this.#grants.refreshTokens.get(hash)
    if (grant?.clientId !== clientId) throw new McpOAuthError('invalid_grant', 'Refresh token is invalid or expired.')
    assertTokenResource(params, grant.resource)
    const scopes = params.get('scope') ? parseScopes(params.get('scope')) : grant.scopes
    if (!scopes.every((scope) => grant.scopes.includes(scope))) {
      throw new McpOAuthError('invalid_scope', 'Refresh cannot expand the original authorization scopes.')
    }
    this.#revokeTokenHash(hash)
    return { ...grant, scopes }
  }

  async #issueTokens({ clientId, scopes, resource }: Grant) {
    const [accessToken, refreshToken] = [randomToken(32), randomToken(32)]
    const [grant, refreshHash] = [{ clientId, scopes, resource }, tokenHash(refreshToken)]
    const expiresAt = Date.now() + ACCESS_TOKEN_TTL_SECONDS * 1000
    this.#grants.accessTokens.set(tokenHash(accessToken), { ...grant, expiresAt, refreshToken: refreshHash })
    this.#grants.refreshTokens.set(refreshHash, { ...grant, expiresAt: Date.now() + REFRESH_TOKEN_TTL_MS })
    await this.#persist().catch((error) => {
      this.#revokeTokenHash(refreshHash)
      throw error
    })
    return {
      access_token: accessToken,
      token_type: 'Bearer',
      expires_in: ACCESS_TOKEN_TTL_SECONDS,
      refresh_token: refreshToken,
      scope: scopes.join(' '),
    }
  }

  /** Either token of a pair ends both. */
  #revokeTokenHash(hash: string): void {
    const { accessTokens, refreshTokens, directTokens } = this.#grants
    const refreshHash = accessTokens.get(hash)?.refreshToken ?? hash
    directTokens.delete(hash)
    refreshTokens.delete(refreshHash)
    for (const [key, grant] of accessTokens) if (grant.refreshToken === refreshHash) accessTokens.delete(key)
  }

  #pruneExpired(): void {
    const now = Date.now()
    this.#removeWhere(({ expiresAt }) => expiresAt <= now)
  }

  #removeWhere(isGone: (grant: Grant) => boolean): void {
    const { accessTokens, refreshTokens, directTokens } = this.#grants
    for (const grants of [accessTokens, refreshTokens, directTokens, this.#codes]) {
      for (const [key, grant] of grants) if (isGone(grant)) grants.delete(key)
    }
  }

  async #persist(): Promise<void> {
    await this.#persistence?.write(writeSnapshot(this.#grants, this.resourceUrl))
  }
}
