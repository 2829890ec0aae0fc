import { isRecord, toRecord } from '#schema/record-reading'
import { type ProductionToolKind, productionToolKind } from '#schema/records/production-tools'

export const MCP_OAUTH_SCOPES = ['tovan.read', 'tovan.write', 'tovan.generate', 'tovan.spend'] as const
export type McpScope = (typeof MCP_OAUTH_SCOPES)[number]

const SCOPES_BY_KIND: Record<ProductionToolKind, McpScope[]> = {
  read: ['tovan.read'],
  write: ['tovan.write'],
  generation: ['tovan.generate', 'tovan.spend'],
}

/** What a token must hold to send that JSON-RPC message or batch. */
export function requiredScopesForMcpRequest(body: unknown): McpScope[] {
  if (Array.isArray(body)) {
    const needed = new Set(body.flatMap(requiredScopesForMcpRequest))
    return MCP_OAUTH_SCOPES.filter((scope) => needed.has(scope))
  }
  if (!isRecord(body) || body.method !== 'tools/call') return ['tovan.read']
  const { name } = toRecord(body.params)
  return SCOPES_BY_KIND[productionToolKind(typeof name === 'string' ? name : '')]
}
