import { isRecord } from '#schema/record-reading'
import { parseEmbeddedJson } from '../../../db'
import type { ToolResult } from '../../engine-contract'

/**
 * A model would be sent them again at every later step. The first say nothing to it, and of the tools that the others name the
 * instructions tell. The evidence keeps them all.
 */
const UNTOLD = new Set(['workspaceId', 'ownerId', 'documentStorageKey', 'poll', 'desktopEditing'])

/** What a model is given of a tool's result: as data, since in a text each quotation mark of its JSON would be paid for twice. */
export function toModelResult({ content, isError }: ToolResult): unknown {
  const values = content.map((block) => (block.type === 'text' ? withoutRecordKeeping(parseEmbeddedJson(block.text) ?? block.text) : block))
  const value = values.length === 1 ? values[0] : values
  return isError ? { error: value } : value
}

function withoutRecordKeeping(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutRecordKeeping)
  if (!isRecord(value)) return value
  // A record that can change has a revision, too.
  const isUntold = (key: string) => UNTOLD.has(key) || ('updatedAt' in value && (key === 'createdAt' || key === 'updatedAt'))
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, item]) => (item === null || isUntold(key) ? [] : [[key, withoutRecordKeeping(item)]])),
  )
}
