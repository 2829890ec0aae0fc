import type { CallToolResult } from '@modelcontextprotocol/server'
import type { GenerationMode } from '#schema/generation/media-requests'
import { isRecord, type JsonRecord, readString, toRecord, toText } from '#schema/record-reading'
import { type ProductionToolName, TOOL_CALL_LIMIT_MS } from '#schema/records/production-tools'
import { parseEmbeddedJson } from '../db'
import { requiredScopesForMcpRequest } from '../mcp-endpoint'
import { loadToolServer, type ProductionServices } from '../production-tools'
import { currentDesktopExecutionScope, withDesktopExecutionScope } from '../store'
import { assertRemoteArguments, keepStyleReferences, sanitizeResult } from './desktop-boundary'

export interface RemoteToolCatalogEntry {
  name: string
  description: string
  inputSchema: JsonRecord
  scopes: string[]
}

export interface RemoteCreditQuote {
  credits: number
  /** One for each submission, in their order. */
  caps: number[]
}

export interface RemoteToolSet {
  catalog: RemoteToolCatalogEntry[]
  /** The arguments to run with. Throws when the call is not allowed. */
  prepare(name: string, args: JsonRecord): JsonRecord
  quote(name: string, prepared: JsonRecord): Promise<RemoteCreditQuote>
  call(name: string, args: JsonRecord): Promise<CallToolResult>
  close(): Promise<void>
}

export interface RemoteGrant {
  ownerId: string
  workspaceId: string
  route: GenerationMode
  /** Only when the user allows outputs to be shared. */
  shareAsset?: (blobHash: string) => Promise<unknown>
}

/** Tells of nothing but the arguments, so its message may cross to the cloud. */
export class RemoteArgumentError extends Error {}

/** What needs this machine's files, changes what the user is looking at, or spends without a task that could be recovered. */
const LOCAL_ONLY_TOOLS: readonly string[] = [
  'import_local_asset',
  'export_media_file',
  'export_media_package',
  'set_active_project',
  'generate_image',
  'generate_video',
  'resume_video_generation',
] satisfies ProductionToolName[]
/** The cloud either doesn't offer them or has no price for them. */
const OWN_KEY_TOOLS: readonly string[] = [
  'extract_novel_assets',
  'organize_asset_description',
  'submit_image_edit',
] satisfies ProductionToolName[]
const PRICED_TEXT_TOOLS: readonly string[] = [
  'generate_script',
  'optimize_video_prompt',
  'analyze_script_spreadsheet_columns',
] satisfies ProductionToolName[]

/** The production tools as a cloud assistant gets them: in one workspace, on one route, and with nothing of this machine. */
export async function createRemoteTools(
  services: ProductionServices,
  { ownerId, workspaceId, route, shareAsset }: RemoteGrant,
): Promise<RemoteToolSet> {
  const { blobHash, connectInProcess, createMcpServer, defineTool, findArgumentMistake, nameTools, registerTools } = await loadToolServer()
  const confinement = { ownerId, workspaceId, confined: true }
  // A shot with dialogue needs its speakers' built-in voices, which another workspace may hold.
  withDesktopExecutionScope(confinement, () => services.localStore.defaultVoices.share())
  const server = createMcpServer({ ...services, agentId: 'remote' })
  if (shareAsset) {
    const share = defineTool({
      description:
        'Share one explicitly selected, accessible media output for remote preview/download. Uploads directly to private object storage and returns a link valid for five minutes. To refresh an expired link, request this tool again with a new _remote_request_id. No model generation.',
      input: { blobHash },
      run: (asset) => shareAsset(asset.blobHash),
    })
    registerTools(server, nameTools({ share_remote_asset: share }), services)
  }
  const client = await connectInProcess(server, 'tovan-studio-remote')
  const catalog = (await client.listTools()).tools
    .filter(({ name }) => !LOCAL_ONLY_TOOLS.includes(name) && (route !== 'cloud' || !OWN_KEY_TOOLS.includes(name)))
    .map(({ name, description = name, inputSchema }) => {
      const scopes = [...new Set(['tovan.read', ...requiredScopesForMcpRequest({ method: 'tools/call', params: { name } })])]
      return { name, description, inputSchema, scopes }
    })

  function run(name: string, args: JsonRecord): Promise<CallToolResult> {
    if (services.localStore.getAccessContext().userId !== ownerId) throw new Error('REMOTE_ACCOUNT_CHANGED')
    const scope = { ...currentDesktopExecutionScope(ownerId), ...confinement }
    return withDesktopExecutionScope(scope, () => {
      const complete = name === 'update_world' ? withStoredStyleReferences(args) : args
      return client.callTool({ name, arguments: complete }, { timeout: TOOL_CALL_LIMIT_MS })
    })
  }

  function withStoredStyleReferences(args: JsonRecord): JsonRecord {
    if (!isRecord(args.style)) return args
    const stored = services.localStore.worlds.getWorld(toText(args.worldId))?.world.style
    return { ...args, style: keepStyleReferences(args.style, stored) }
  }

  function onRoute(request: unknown): JsonRecord {
    if (!isRecord(request) || (request.generationMode ?? route) !== route) throw new Error('REMOTE_ROUTE_CHANGED')
    return { ...request, generationMode: route }
  }

  function prepare(name: string, args: JsonRecord): JsonRecord {
    const tool = catalog.find((entry) => entry.name === name)
    if (!tool) throw new Error('REMOTE_TOOL_DENIED')
    assertRemoteArguments(args, name, workspaceId)
    const routed = 'generationMode' in toRecord(tool.inputSchema.properties) ? onRoute(args) : args
    const prepared = Array.isArray(args.items) ? { ...routed, items: args.items.map(onRoute) } : routed
    const mistake = findArgumentMistake(name, prepared)
    if (mistake) throw new RemoteArgumentError(mistake)
    return prepared
  }

  async function listPrices(name: string, args: JsonRecord): Promise<unknown[]> {
    if (PRICED_TEXT_TOOLS.includes(name)) {
      const { scriptModels, scriptGenerationCredits } = await services.capabilityService.getCloudGenerationAccount(true)
      return [
        typeof args.modelId === 'string'
          ? scriptModels.find(({ id }) => id === args.modelId)?.pricing.creditsPerCall
          : scriptGenerationCredits,
      ]
    }
    const kind = /^submit_(image|video)_generation/.exec(name)?.[1]
    if (!kind) throw new Error('REMOTE_CLOUD_QUOTE_UNAVAILABLE')
    const prices = []
    for (const item of listSubmissions(name, args)) {
      const { content } = await run(`preview_${kind}_generation_batch`, { items: [item] })
      prices.push(toRecord(toRecord(parseEmbeddedJson(readString(content[0], 'text') ?? '')).cloud).requiredCredits)
    }
    return prices
  }

  return {
    catalog,
    prepare,
    async quote(name, args) {
      const spends = catalog.find((entry) => entry.name === name)?.scopes.includes('tovan.generate')
      const caps = route === 'cloud' && spends ? await listPrices(name, args) : []
      if (!caps.every((cap): cap is number => typeof cap === 'number' && cap >= 0)) throw new Error('REMOTE_CLOUD_QUOTE_REQUIRED')
      return { credits: caps.reduce((sum, cap) => sum + cap, 0), caps }
    },
    call: async (name, args) => sanitizeResult(await run(name, prepare(name, args))),
    close: () => client.close().catch(() => {}),
  }
}

/** What a call of a generation tool submits. */
export function listSubmissions(name: string, args: JsonRecord): unknown[] {
  return name.endsWith('_batch') && Array.isArray(args.items) ? args.items : [args]
}
