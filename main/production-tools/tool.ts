import type { CallToolResult, McpServer } from '@modelcontextprotocol/server'
import { z } from 'zod'
import { productionToolKind } from '#schema/records/production-tools'
import type { ProductionServices } from './production-services'

export interface Tool<Services = ProductionServices> {
  name: string
  title?: string
  /** With the errors, all that an agent knows of the tool. */
  description: string
  input: z.ZodObject
  run(input: unknown, services: Services): unknown
}

interface ToolDefinition<Shape extends z.ZodRawShape, Services> extends Pick<Tool, 'name' | 'title' | 'description'> {
  input: Shape
  /** Answers the result, or throws what the agent will read. */
  run(input: z.output<z.ZodObject<Shape>>, services: Services): unknown
}

/** Tools are defined once, with their schemas; a server only binds them to its services. */
export function defineTool<Shape extends z.ZodRawShape, Services = ProductionServices>(
  tool: ToolDefinition<Shape, Services>,
): Tool<Services> {
  return { ...tool, input: z.object(tool.input) }
}

const READ_ONLY = { readOnlyHint: true, destructiveHint: false, openWorldHint: false }

export function registerTools<Services>(server: McpServer, tools: readonly Tool<Services>[], services: Services): void {
  for (const tool of tools) {
    const { name, title, description, input: inputSchema } = tool
    const annotations = productionToolKind(name) === 'read' ? READ_ONLY : undefined
    server.registerTool(name, { title, description, inputSchema, annotations }, async (input) =>
      textResult(await tool.run(input, services)),
    )
  }
}

export function textResult(value: unknown): CallToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(value ?? null) }] }
}
