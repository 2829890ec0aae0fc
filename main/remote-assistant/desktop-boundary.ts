import type { CallToolResult } from '@modelcontextprotocol/server'
import { normalizeGenerationError } from '#schema/generation/generation-error'
import { parseWorldStyle, serializeWorldStyle } from '#schema/production/styles/world-style'
import { isRecord, type JsonRecord } from '#schema/record-reading'

/** They cross to the cloud in neither direction. */
const PRIVATE_KEYS = new Set([
  ...['filePath', 'localPath', 'outputPath', 'exportPath', 'destinationPath'],
  ...['apiKey', 'token', 'authorization'],
  ...['styleRefBlobs', 'styleReferenceBlobHashes', 'styleRefBlobHash'],
])
const STYLE_REFERENCE = 'style_ref'
const FAILED = 'The desktop operation failed. Inspect the existing task in TovanStudio before requesting another generation.'

const isPrivateKey = (key: string) => PRIVATE_KEYS.has(key) || key.endsWith('FilePath')

export function errorResult(text: string): CallToolResult {
  return { isError: true, content: [{ type: 'text', text }] }
}

/** Refuses arguments that would reach another workspace, or anything of this machine. */
export function assertRemoteArguments(value: unknown, tool: string, workspaceId: string): void {
  if (typeof value !== 'object' || value === null) return
  for (const [key, member] of Object.entries(value)) {
    if (key === 'workspaceId' && member !== workspaceId) throw new Error('REMOTE_WORKSPACE_DENIED')
    const isLocal =
      isPrivateKey(key) ||
      ['file', 'base64'].includes(key) ||
      (key === 'path' && tool !== 'read_production_guide') ||
      (/url$/i.test(key) && typeof member === 'string' && member !== '') ||
      member === STYLE_REFERENCE
    if (isLocal) throw new Error('REMOTE_LOCAL_RESOURCE_DENIED')
    assertRemoteArguments(member, tool, workspaceId)
  }
}

/** A style is replaced whole, and its references can neither be seen nor sent from the cloud: each profile keeps those it has. */
export function keepStyleReferences(style: JsonRecord, stored: unknown): JsonRecord {
  const references = new Map(parseWorldStyle(stored).profiles.map(({ id, styleRefBlobs }) => [id, styleRefBlobs]))
  const { defaultProfileId, profiles } = parseWorldStyle(style)
  const kept = profiles.map((profile) => ({ ...profile, styleRefBlobs: references.get(profile.id) ?? [] }))
  if (kept.every(({ styleRefBlobs }) => styleRefBlobs.length === 0)) return style
  return serializeWorldStyle({ defaultProfileId, profiles: kept })
}

/** A result without paths, secrets and style references. Of a failure nothing crosses but the fact. */
export function sanitizeResult({ content, structuredContent, ...result }: CallToolResult): CallToolResult {
  if (result.isError) return errorResult(FAILED)
  return {
    ...result,
    content: content.flatMap((block) => (block.type === 'text' ? { type: 'text' as const, text: sanitizeText(block.text) } : [])),
    ...(structuredContent !== undefined && { structuredContent: sanitizeValue(structuredContent) as typeof structuredContent }),
  }
}

function sanitizeText(text: string): string {
  try {
    return JSON.stringify(sanitizeValue(JSON.parse(text)) ?? null)
  } catch {
    return text.replace(/file:\/\/[^\s"<>]*/g, '[local asset]')
  }
}

/** Its own words can name files of this machine, or repeat what a provider was sent. */
function nameFailure(error: string): string {
  const { code, message } = normalizeGenerationError(error)
  return `[${code}] ${message}`
}

function sanitizeValue(value: unknown): unknown {
  if (typeof value === 'string') return value.startsWith('file://') ? undefined : value
  if (Array.isArray(value)) return value.map(sanitizeValue).filter((item) => item !== undefined)
  if (!isRecord(value)) return value
  if (value.kind === STYLE_REFERENCE || value.role === STYLE_REFERENCE) return undefined
  const members = Object.entries(value).map(([key, member]) => {
    const isFailure = /^error$|Error$/.test(key) && typeof member === 'string'
    return [key, isPrivateKey(key) ? undefined : isFailure ? nameFailure(member) : sanitizeValue(member)] as const
  })
  return Object.fromEntries(members.filter(([, member]) => member !== undefined))
}
