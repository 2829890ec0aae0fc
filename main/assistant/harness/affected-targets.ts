import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'
import type { AssistantRequestContext, AssistantRequestTarget } from '#schema/records/assistant-request-context'
import { mediaTools, requestedItems } from '../tools/tool-kinds'

/** The selected nodes that a call touches. A call that names nothing but the project touches them all. */
export function affectedTargets(baseline: AssistantRequestContext | undefined, tool: string, args: JsonRecord): AssistantRequestTarget[] {
  if (!baseline) return []
  const { targets, projectId } = baseline
  if (mediaTools.has(tool)) return targets.filter((target) => requestedItems(tool, args).some((item) => isDestination(target, item)))
  const ids = new Set(namedIds(args))
  const matched = targets.filter(({ windowId, references }) => [windowId, ...Object.values(references)].some((id) => ids.has(id)))
  return matched.length === 0 && ids.size === 1 && ids.has(projectId) ? targets : matched
}

/** A node that a generation only takes as a reference is not touched by it. */
function isDestination({ windowId, references }: AssistantRequestTarget, item: JsonRecord): boolean {
  const names = (key: string, value: unknown) => typeof value === 'string' && value === references[key]
  return (
    item.canvasWindowId === windowId ||
    names('shotId', item.shotId) ||
    (names('entityId', toRecord(item.targetAsset).entityId) && names('worldId', item.worldId))
  )
}

function namedIds(value: unknown, name = ''): unknown[] {
  if (typeof value === 'string') return /Ids?$/.test(name) ? [value] : []
  if (Array.isArray(value)) return value.flatMap((item) => namedIds(item, name))
  return isRecord(value) ? Object.entries(value).flatMap(([key, item]) => namedIds(item, key)) : []
}
