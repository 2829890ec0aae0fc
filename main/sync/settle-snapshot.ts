import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { isRecord, type JsonRecord, readString, toList, toRecord, toText } from '#schema/record-reading'
import type { ArrivingWorldBundle, WorldBundle } from '#schema/records/world'
import { settleWorldBundle } from '#schema/worlds/settle-world-bundle'

/** Both devices may have made what there can be only one of: the name that `ours` has stays, and so does the newest picture. */
export function settleSnapshot(snapshot: JsonRecord, ours: JsonRecord): JsonRecord {
  const { bundle, production, draftAssets } = snapshot
  return {
    ...snapshot,
    ...(isRecord(bundle) && { bundle: settleBundle(bundle, ours.bundle) }),
    ...(isRecord(production) && { production: settleProduction(production) }),
    ...(draftAssets !== undefined && { draftAssets: settleDrafts(draftAssets) }),
  }
}

function settleBundle(bundle: JsonRecord, ours: unknown): JsonRecord {
  const settled = settleWorldBundle(bundle as unknown as ArrivingWorldBundle, ours as WorldBundle)
  const versions = (settled.assetImageVersions ?? []).toSorted((one, other) => Number(other.isCurrent) - Number(one.isCurrent))
  const assetImageVersions = firstOfEach(versions, ({ entityId, blobHash, source, generationPrompt, generationSource }) => [
    ...[entityId, blobHash, source],
    ...[generationPrompt ?? null, generationSource ?? {}],
  ])
  return { ...settled, assetImageVersions }
}

function settleProduction(production: JsonRecord): JsonRecord {
  const { shows, scriptShotLinks, draftAssets } = production
  return {
    ...production,
    shows: settleShows(shows),
    scriptShotLinks: firstOfEach(readRows(scriptShotLinks), ({ shot_id }) => shot_id),
    draftAssets: settleDrafts(draftAssets),
  }
}

function settleShows(value: unknown): JsonRecord[] {
  const taken: { id: string; name: string }[] = []
  return readRows(value).map((show) => {
    if (show.deleted_at !== null) return show
    const title = createUniqueNumberedEntityName(toText(show.title), taken)
    taken.push({ id: toText(show.id), name: title })
    return { ...show, title }
  })
}

/** A canvas node keeps only its newest open draft in each project and world. */
function settleDrafts(value: unknown): JsonRecord[] {
  const drafts = readRows(value)
  const isOpen = (draft: JsonRecord) => draft.deleted_at === null && draft.status === 'draft' && draft.source_node_id !== null
  const changedAt = (draft: JsonRecord) => readString(draft, 'updated_at') ?? ''
  const newestFirst = drafts.filter(isOpen).toSorted((one, other) => changedAt(other).localeCompare(changedAt(one)))
  const kept = new Set(firstOfEach(newestFirst, ({ project_id, world_id, source_node_id }) => [project_id, world_id, source_node_id]))
  return drafts.map((draft) => (isOpen(draft) && !kept.has(draft) ? { ...draft, status: 'dismissed' } : draft))
}

function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => unknown): Item[] {
  const seen = new Set<string>()
  return items.filter((item) => {
    const key = JSON.stringify(keyOf(item))
    return !seen.has(key) && seen.add(key)
  })
}

const readRows = (value: unknown) => toList(value).map(toRecord)
