import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'
import type { AssistantReference } from '#schema/records/assistant-conversation'
import { parseEmbeddedJson } from '../../db'
import type { ToolResult } from '../engine-contract'

const referenceKeys = [
  ...['id', 'projectId', 'canvasWindowId', 'windowId', 'worldId', 'entityId', 'episodeId', 'shotId'],
  ...['taskId', 'providerTaskId', 'blobHash', 'resultBlobHash', 'revision'],
]
const MAX_VISITS = 2000
const MAX_DEPTH = 10
const MAX_RECORDS = 32

export function response(data: unknown, isError = false): ToolResult {
  return { isError, content: [{ type: 'text', text: JSON.stringify(data) }] }
}

export function refusal(text: string): ToolResult {
  return { isError: true, content: [{ type: 'text', text }] }
}

/** The record that a result holds as JSON; an empty one when it holds other text. */
export function unpack({ content }: ToolResult): JsonRecord {
  const block = content.find((candidate) => candidate.type === 'text')
  if (!block) throw new Error('AGENT_TOOL_RESULT_INVALID')
  return toRecord(parseEmbeddedJson(block.text))
}

/** The ids in a value, those of an object before those inside it. The search is bounded, whatever the value's size. */
export function operationReferences(value: unknown): AssistantReference[] {
  const found: AssistantReference[] = []
  let visits = 0
  const visit = (item: unknown, depth: number) => {
    if (++visits > MAX_VISITS || depth > MAX_DEPTH || found.length >= MAX_RECORDS || typeof item !== 'object' || item === null) return
    const ids = isRecord(item) ? referenceKeys.flatMap((key) => (isReference(item[key]) ? [[key, item[key]] as const] : [])) : []
    if (ids.length > 0) found.push(Object.fromEntries(ids))
    for (const inner of Object.values(item)) visit(inner, depth + 1)
  }
  visit(value, 0)
  return found
}

export function resultReferences({ content }: ToolResult): AssistantReference[] {
  return operationReferences(content.map((block) => (block.type === 'text' ? parseEmbeddedJson(block.text) : undefined)))
}

function isReference(value: unknown): value is string | number {
  return typeof value === 'string' ? /^[\w:.-]{1,200}$/.test(value) : Number.isFinite(value)
}
