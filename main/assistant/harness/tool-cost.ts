import { isRecord, type JsonRecord } from '#schema/record-reading'
import type { ToolResult } from '../engine-contract'
import { mediaTools, paidTextTools, requestedItems } from '../tools/tool-kinds'
import { unpack } from '../tools/tool-results'

export type Preview = (tool: string, args: JsonRecord) => Promise<ToolResult>

export interface ToolCost {
  kind: 'text' | 'media'
  count: number
  credits: number
}

/** Nothing for a call that is free. Under a cap on credits, a call whose price cannot be known beforehand is refused. */
export async function toolCost(
  tool: string,
  args: JsonRecord,
  hasCreditCap: boolean,
  preview: Preview | undefined,
): Promise<ToolCost | undefined> {
  if (!mediaTools.has(tool) && !paidTextTools.has(tool)) return undefined
  const kind = mediaTools.has(tool) ? 'media' : 'text'
  const items = requestedItems(tool, args)
  if (!hasCreditCap) return { kind, count: items.length, credits: 0 }
  if (kind === 'text' || tool === 'submit_image_edit' || !preview) throw new Error('AGENT_BUDGET_PRICE_UNAVAILABLE')

  const { valid, cloud } = unpack(await preview(`preview_${tool.includes('video') ? 'video' : 'image'}_generation_batch`, { items }))
  if (valid !== true) throw new Error('AGENT_BUDGET_PREFLIGHT_FAILED')
  const credits = isRecord(cloud) ? cloud.requiredCredits : 0
  if (typeof credits !== 'number') throw new Error('AGENT_BUDGET_PRICE_UNAVAILABLE')
  return { kind, count: items.length, credits }
}
