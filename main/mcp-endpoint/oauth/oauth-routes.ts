import type { IncomingMessage, ServerResponse } from 'node:http'
import { isRecord } from '#schema/record-reading'
import { parseEmbeddedJson } from '../../db'
import { BodyTooLargeError, readRawBody, respondJson } from '../loopback-http'
import { MCP_OAUTH_SCOPES } from '../scopes'
import { McpOAuthError, requireParam } from './oauth-rules'
import type { LocalMcpOAuthService } from './oauth-service'

type Route = [method: 'GET' | 'POST', serve: () => unknown]

const NO_STORE = { 'cache-control': 'no-store' }

/** False when the address is none of the authorization server's. */
export async function serveOAuthRoute(oauth: LocalMcpOAuthService, url: URL, request: IncomingMessage, response: ServerResponse) {
  const readForm = async () => new URLSearchParams(await readRawBody(request))
  const describeResource: Route = ['GET', () => respondJson(response, 200, protectedResourceMetadata(oauth))]
  const routes: Record<string, Route> = {
    '/.well-known/oauth-protected-resource': describeResource,
    [new URL(oauth.resourceMetadataUrl).pathname]: describeResource,
    '/.well-known/oauth-authorization-server': ['GET', () => respondJson(response, 200, authorizationServerMetadata(oauth))],
    '/oauth/register': [
      'POST',
      async () => {
        const metadata = parseEmbeddedJson(await readRawBody(request))
        if (!isRecord(metadata)) throw new McpOAuthError('invalid_client_metadata', 'Expected a JSON object.')
        respondJson(response, 201, oauth.registerClient(metadata), NO_STORE)
      },
    ],
    '/oauth/authorize': [
      'GET',
      async () => response.writeHead(302, { location: await oauth.authorize(url.searchParams), ...NO_STORE }).end(),
    ],
    '/oauth/token': ['POST', async () => respondJson(response, 200, await oauth.exchangeToken(await readForm()), NO_STORE)],
    '/oauth/revoke': [
      'POST',
      async () => {
        await oauth.revokeToken(requireParam(await readForm(), 'token'))
        response.writeHead(200, NO_STORE).end()
      },
    ],
  }
  const route = routes[url.pathname]
  if (!route) return false
  const [method, serve] = route
  try {
    if (request.method !== method) throw new McpOAuthError('invalid_request', `Expected ${method}.`, 405)
    await serve()
  } catch (failure) {
    const error = failure instanceof BodyTooLargeError ? new McpOAuthError('invalid_request', 'Body too large.', 413) : failure
    if (!(error instanceof McpOAuthError)) throw error
    respondJson(response, error.status, { error: error.code, error_description: error.message }, NO_STORE)
  }
  return true
}

function authorizationServerMetadata({ issuerUrl: issuer }: LocalMcpOAuthService) {
  return {
    issuer,
    authorization_endpoint: `${issuer}/oauth/authorize`,
    token_endpoint: `${issuer}/oauth/token`,
    registration_endpoint: `${issuer}/oauth/register`,
    revocation_endpoint: `${issuer}/oauth/revoke`,
    response_types_supported: ['code'],
    grant_types_supported: ['authorization_code', 'refresh_token'],
    code_challenge_methods_supported: ['S256'],
    token_endpoint_auth_methods_supported: ['none'],
    scopes_supported: MCP_OAUTH_SCOPES,
  }
}

function protectedResourceMetadata({ resourceUrl, issuerUrl }: LocalMcpOAuthService) {
  return {
    resource: resourceUrl,
    authorization_servers: [issuerUrl],
    scopes_supported: MCP_OAUTH_SCOPES,
    bearer_methods_supported: ['header'],
    resource_name: 'TovanStudio Desktop MCP',
  }
}
