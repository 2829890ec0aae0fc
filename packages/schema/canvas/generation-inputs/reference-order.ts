import type { ImageReference } from '../../generation/media-requests'
import { type JsonRecord, toTexts } from '../../record-reading'

// The order of the references decides which picture a prompt's "Image 2" is, and who speaks with which voice.

export function getPinnedReferenceIds(data: JsonRecord): string[] {
  return toTexts(data.pinnedReferenceIds)
}

/** Without mentions everything is sent. What the world and the previous shot contribute is always sent. */
export function selectReferencesByPromptMentions<Reference extends ImageReference>(
  references: readonly Reference[],
  mentionedIds: readonly string[],
  pinnedIds: readonly string[] = [],
): Reference[] {
  if (mentionedIds.length === 0) return [...references]
  const chosen = new Set<string | undefined>([...mentionedIds, ...pinnedIds])
  return references.filter(
    ({ referenceRole, sourceWindowId, sourceConnectionId }) =>
      referenceRole === 'continuity' || !sourceWindowId || chosen.has(sourceWindowId) || chosen.has(sourceConnectionId),
  )
}

export function orderConnectionsByPromptMentions<Link extends { fromWindowId: string }>(
  connections: readonly Link[],
  mentionedIds: readonly string[],
): Link[] {
  return orderItemsByExplicitIds(connections, mentionedIds, ({ fromWindowId }) => fromWindowId)
}

export function orderReferencesByPromptMentions<Reference extends ImageReference>(
  references: readonly Reference[],
  mentionedIds: readonly string[],
): Reference[] {
  return orderItemsByExplicitIds(references, mentionedIds, ({ sourceConnectionId, sourceWindowId }) =>
    sourceConnectionId && mentionedIds.includes(sourceConnectionId) ? sourceConnectionId : sourceWindowId,
  )
}

export function orderReferencesByManualOrder<Reference extends ImageReference>(
  references: readonly Reference[],
  order: unknown,
): Reference[] {
  return orderItemsByExplicitIds(
    references,
    toTexts(order),
    ({ sourceConnectionId, sourceWindowId }) => sourceConnectionId ?? sourceWindowId,
  )
}

/** The listed items in the list's order, then the others as they were. */
export function orderItemsByExplicitIds<Item>(
  items: readonly Item[],
  ids: readonly string[],
  idOf: (item: Item) => string | undefined,
): Item[] {
  const position = (item: Item) => {
    const index = ids.indexOf(idOf(item) ?? '')
    return index < 0 ? ids.length : index
  }
  return items.toSorted((first, second) => position(first) - position(second))
}
