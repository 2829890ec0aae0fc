/*
 * Works out what a tool call must reserve from its request's budget. The item count is taken from
 * the arguments; credits are asked of the preview, and only when a cap is set and some item runs
 * in the cloud. A price that cannot be had throws, so the harness stops before it reserves
 * anything.
 */
import { defaultGenerationMode } from '#schema/generation/generation-mode'
import { isRecord, type JsonRecord, readString, toList } from '#schema/record-reading'
import type { GenerationSettings } from '#schema/records/generation-settings'
import type { ToolResult } from '../engine-contract'
import { mediaTools, paidTextTools, requestedItems } from '../tools/tool-kinds'
import { unpack } from '../tools/tool-results'

export type Preview = (tool: string, args: JsonRecord) => Promise<ToolResult>

export interface ToolCost {
  kind: 'text' | 'media'
  count: number
  /**
   * Zero also when no cap is set, whatever the call may really cost.
   */
  credits: number
}

/** These know no cloud. */
const ownKeyTools = new Set(['extract_novel_assets', 'organize_asset_description'])

/** Nothing for a call that is free. With a cap on credits, which gives the settings, one that costs some must have a price beforehand. */
export async function toolCost(
  tool: string,
  args: JsonRecord,
  capped: GenerationSettings | undefined,
  preview: Preview | undefined,
): Promise<ToolCost | undefined> {
  if (!mediaTools.has(tool) && !paidTextTools.has(tool)) return undefined
  const kind = mediaTools.has(tool) ? 'media' : 'text'
  const items = requestedItems(tool, args)
  const usesCloud = ({ generationMode }: JsonRecord) => (generationMode ?? defaultGenerationMode(capped)) === 'cloud'
  // One cloud item among three is enough to go on, and then all three are priced.
  if (!capped || ownKeyTools.has(tool) || !items.some(usesCloud)) return { kind, count: items.length, credits: 0 }
  if (kind === 'text' || tool === 'submit_image_edit' || !preview) throw new Error('AGENT_BUDGET_PRICE_UNAVAILABLE')

  const { valid, cloud, blockers } = unpack(
    await preview(`preview_${tool.includes('video') ? 'video' : 'image'}_generation_batch`, { items }),
  )
  if (valid !== true) throw new Error('AGENT_BUDGET_PREFLIGHT_FAILED', { cause: readString(toList(blockers)[0], 'message') })
  // A valid preview without a cloud record counts as 0 credits; a record whose requiredCredits is
  // no number throws.
  const credits = isRecord(cloud) ? cloud.requiredCredits : 0
  if (typeof credits !== 'number') throw new Error('AGENT_BUDGET_PRICE_UNAVAILABLE')
  return { kind, count: items.length, credits }
}
