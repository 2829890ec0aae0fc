import { type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { PRODUCTION_TOOLS, type ProductionToolName, productionToolKind } from '#schema/records/production-tools'

const tools = (...names: ProductionToolName[]): ReadonlySet<string> => new Set(names)

/** What a conversation has besides the production tools. */
export const CONVERSATION_TOOLS = [
  'get_project_context',
  'read_assistant_input',
  'discover_studio_tools',
  'read_studio_evidence',
  'get_studio_execution',
] as const

/** All that a read-only conversation may use. These calls get no operation, so each answers what holds now. */
export const ASSISTANT_READ_TOOLS: ReadonlySet<string> = new Set([
  ...Object.keys(PRODUCTION_TOOLS).filter((name) => productionToolKind(name) === 'read'),
  ...CONVERSATION_TOOLS,
])

/**
 * They run side by side, and equal calls that overlap are made once. What follows a call that waits for results is to read the
 * state with them.
 */
export function isParallelRead(tool: string, { waitForTasks, waitSeconds }: JsonRecord): boolean {
  return ASSISTANT_READ_TOOLS.has(tool) && tool !== 'discover_studio_tools' && !waitForTasks && !waitSeconds
}

const batchTools = tools('submit_image_generation_batch', 'submit_video_generation_batch')
/** They take an `operationId`. */
export const submissionTools: ReadonlySet<string> = new Set([
  ...tools('submit_image_generation', 'submit_video_generation', 'submit_image_edit'),
  ...batchTools,
])
export const mediaTools: ReadonlySet<string> = new Set([...tools('generate_image', 'generate_video'), ...submissionTools])

export const paidTextTools = tools(
  'generate_script',
  'extract_novel_assets',
  'organize_asset_description',
  'analyze_script_spreadsheet_columns',
  'optimize_video_prompt',
)

/** The same call can rightly be made again. */
export const repeatableTools: ReadonlySet<string> = new Set(
  Object.entries(PRODUCTION_TOOLS).flatMap(([name, tool]) => ('isRepeatable' in tool ? name : [])),
)

const consentTools = tools('archive_world', 'delete_world_assets', 'import_local_asset')

/** The user is asked before anything is removed, and before a file outside the studio is read or written. */
export function needsPermission(tool: string, args: JsonRecord): boolean {
  return consentTools.has(tool) || 'destinationPath' in args
}

/** What a call asks for, one record for each generation. Any tool but a batch ignores an `items` that a model adds. */
export function requestedItems(tool: string, args: JsonRecord): JsonRecord[] {
  return batchTools.has(tool) ? toList(args.items).map(toRecord) : [args]
}
