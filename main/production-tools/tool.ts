import type { CallToolResult, McpServer, ServerContext, ToolAnnotations } from '@modelcontextprotocol/server'
import { z } from 'zod'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import { productionToolKind } from '#schema/records/production-tools'
import { toListedSchema } from './listed-schemas'
import type { ProductionServices } from './production-services'

interface ToolDefinition<Shape extends z.ZodRawShape, Services> {
  title?: string
  /** With the errors, all that an agent knows of the tool. */
  description: string
  input: Shape
  /** Answers the result, or throws what the agent will read. */
  run(input: z.output<z.ZodObject<Shape>>, services: Services, callerHasGone: AbortSignal): unknown
}

export type Tool<Services = ProductionServices> = ToolDefinition<z.ZodRawShape, Services>

export interface NamedTool<Services = ProductionServices> extends Omit<Tool<Services>, 'input'> {
  name: string
  input: z.ZodType
  /** What clients are told of the input. */
  listed: JsonRecord
  annotations?: ToolAnnotations
}

/** Lets the type check read what `run` is given from the shape of the input. */
export const defineTool = <Shape extends z.ZodRawShape, Services = ProductionServices>(
  tool: ToolDefinition<Shape, Services>,
): Tool<Services> => tool as unknown as Tool<Services>

/** Tools are defined once, with their schemas; a server only binds them to its services. */
export const nameTools = <Services>(tools: Readonly<Record<string, Tool<Services>>>): NamedTool<Services>[] =>
  Object.entries(tools).map(([name, tool]) => {
    const isRead = productionToolKind(name) === 'read'
    const input = isRead ? z.object(tool.input) : closedObject(tool.input)
    return { ...tool, name, input, listed: toListedSchema(input), annotations: isRead ? READ_ONLY : undefined }
  })

/**
 * Refuses a field that it doesn't know: dropped, a misspelled one would leave a change undone, or a paid generation at its defaults.
 * Callers may tell every tool where they work. `elsewhere` tells where else a field belongs.
 */
export function closedObject<Shape extends z.ZodRawShape>(shape: Shape, elsewhere: Readonly<Record<string, string>> = {}) {
  const refuseUnknown = (given: unknown, context: z.RefinementCtx) => {
    const unknown = Object.keys(toRecord(given)).filter((name) => !(name in shape) && !/^_|^(workspace|project|world)Id$/.test(name))
    if (unknown.length > 0) context.addIssue(`Unknown field: ${unknown.map((name) => name + (elsewhere[name] ?? '')).join(', ')}`)
    return given
  }
  return z.preprocess(refuseUnknown, z.object(shape))
}

const PROGRESS_INTERVAL_MS = 10_000
const READ_ONLY = { readOnlyHint: true, destructiveHint: false, openWorldHint: false }

export function registerTools<Services>(server: McpServer, tools: readonly NamedTool<Services>[], services: Services): void {
  for (const tool of tools) {
    const { name, title, description, input, listed, annotations } = tool
    const schema = input['~standard']
    const inputSchema = { '~standard': { ...schema, jsonSchema: { input: () => listed, output: () => listed } } } as unknown as typeof input
    server.registerTool(name, { title, description, inputSchema, annotations }, async (given, { mcpReq }) => {
      const endReports = reportWork(mcpReq)
      try {
        return textResult(await tool.run(given as JsonRecord, services, mcpReq.signal))
      } finally {
        endReports()
      }
    })
  }
}

/** A client that asks for progress waits for as long as it hears of some; most give others up after a minute. */
function reportWork({ _meta, notify }: ServerContext['mcpReq']): () => void {
  const progressToken = _meta?.progressToken
  if (progressToken === undefined) return () => {}
  let progress = 0
  const report = () => {
    progress += 1
    // The client may have gone.
    notify({ method: 'notifications/progress', params: { progressToken, progress } }).catch(() => {})
  }
  const timer = setInterval(report, PROGRESS_INTERVAL_MS).unref()
  return () => clearInterval(timer)
}

/** An answer with something that its reader should know besides. */
export class NotedAnswer {
  readonly parts: [answer: unknown, note: object]

  constructor(...parts: NotedAnswer['parts']) {
    this.parts = parts
  }
}

function textResult(value: unknown): CallToolResult {
  const parts = value instanceof NotedAnswer ? value.parts : [value]
  return { content: parts.map((part) => ({ type: 'text', text: JSON.stringify(part ?? null) })) }
}
