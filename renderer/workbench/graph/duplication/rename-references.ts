import { isRecord, type JsonRecord } from '#schema/record-reading'

/** The lists in which a node names what it refers to by the ids of its connections and uploads. */
const ID_LISTS = ['pinnedReferenceIds', 'promptMentionReferenceWindowIds'] as const

/** The data with new names for what it refers to, or its pins would be gone as soon as the references have other ids. */
export function renameReferences(data: JsonRecord, newIds: ReadonlyMap<unknown, string>): JsonRecord {
  const renamed: JsonRecord = {}
  for (const key of ID_LISTS) {
    const ids = data[key]
    if (Array.isArray(ids)) renamed[key] = ids.map((id: unknown) => newIds.get(id) ?? id)
  }
  const mentions = data.promptMentionReferences
  if (Array.isArray(mentions))
    renamed.promptMentionReferences = mentions.map((mention: unknown) =>
      isRecord(mention) && newIds.has(mention.id) ? { ...mention, id: newIds.get(mention.id) } : mention,
    )
  return { ...data, ...renamed }
}
