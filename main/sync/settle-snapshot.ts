/*
 * Clears up a merged snapshot in which the work of two devices stands side by side: equal show
 * titles or shot numbers, repeated image versions, several links of a shot or open drafts of a
 * node. `settleSnapshot` hands each section that is there to its own function and puts the results
 * into a copy. The canvas is settled with both sides and their common version, the bundle with
 * `ours`, and the rest from the merged rows alone. Where one of several has to stay, `firstOfEach`
 * keeps the first, so the order of its input decides.
 */
import { settleMergedShots } from '#schema/canvas/settle-merged-shots'
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { isRecord, type JsonRecord, readString, toList, toRecord, toText } from '#schema/record-reading'
import type { ArrivingWorldBundle, WorldBundle } from '#schema/records/world'
import { withCurrentImages } from '#schema/worlds/merged-images'
import { settleWorldBundle } from '#schema/worlds/settle-world-bundle'
import { includeSourcesOfClips, listNewTexts, listNodes, readScriptTexts } from '#schema/canvas/replaced-work/index'
import { type GeneratedScriptShot, isGeneratedScript } from '#schema/production/generated-script'

/** Both devices may have made what there can be only one of: the name that `ours` has stays, and so does the newest picture. */
export function settleSnapshot(snapshot: JsonRecord, common: JsonRecord, theirs: JsonRecord, ours: JsonRecord): JsonRecord {
  const { canvas, bundle, production, draftAssets } = snapshot
  return {
    ...snapshot,
    ...(isRecord(canvas) && { canvas: settleCanvas(canvas, [ours, theirs], common) }),
    ...(isRecord(bundle) && { bundle: settleBundle(bundle, ours.bundle) }),
    ...(isRecord(production) && { production: settleProduction(production) }),
    ...(draftAssets !== undefined && { draftAssets: settleDrafts(draftAssets) }),
  }
}

function settleCanvas(canvas: JsonRecord, sides: readonly JsonRecord[], common: JsonRecord): JsonRecord {
  if (!Array.isArray(canvas.windows)) return canvas
  // Read from the merged canvas, so that a composition also finds the shots of nodes that came
  // from the other device.
  const shotIds = new Map(canvas.windows.map((node) => [toRecord(node).id, toRecord(toRecord(node).data).shotId]))
  const [known, ...nodes] = [common, ...sides].map(
    (side) => new Map(listNodes(toRecord(side.canvas)).map(({ id, data }) => [id, toRecord(data)] as const)),
  )
  const settle = (node: unknown) => {
    if (!isRecord(node) || !isRecord(node.data)) return node
    // Ours comes before theirs. A side without the node adds no version, so the list may hold one
    // or none.
    const versions = nodes.flatMap<JsonRecord>((side) => side.get(node.id) ?? [])
    const data =
      node.type === 'composition'
        ? includeSourcesOfClips(node.data, (id) => shotIds.get(id))
        : settleMergedShots(node.data, versions, withoutContinuedRows(known?.get(node.id) ?? {}, versions))
    return { ...node, data }
  }
  return { ...canvas, windows: canvas.windows.map(settle) }
}

/** A row that one device deleted and the other has rewritten stays, as if that had added it. */
function withoutContinuedRows(common: JsonRecord, sides: readonly JsonRecord[]): JsonRecord {
  const { script } = common
  if (!isGeneratedScript(script) || !script.editorialShots?.length) return common
  const [before, ...after] = [common, ...sides].map(readRowTexts)
  // Say the common script has rows a and b, ours lacks b, and theirs gave it a new text: b is left
  // out of the common script and no longer looks deleted. Had theirs left b as it was, it would
  // stay in there, and its absence from ours would still count as a deletion.
  const isContinued = ({ id }: GeneratedScriptShot) =>
    after.some((rows) => !rows.has(id)) && after.some((rows) => listNewTexts(before?.get(id), rows.get(id)).length > 0)
  return { ...common, script: { ...script, editorialShots: script.editorialShots.filter((row) => !isContinued(row)) } }
}

/**
 * The editorial rows take the place of `shots`, in a copy, so that `readScriptTexts` reads these.
 */
const readRowTexts = ({ script }: JsonRecord) =>
  readScriptTexts({ script: isGeneratedScript(script) && { ...script, shots: script.editorialShots ?? [] } })

function settleBundle(bundle: JsonRecord, ours: unknown): JsonRecord {
  const settled = withCurrentImages(settleWorldBundle(bundle as unknown as ArrivingWorldBundle, ours as WorldBundle))
  // Current versions go first, as `firstOfEach` drops the later of two equal ones: of a pair with
  // `isCurrent` false and true, the true one stays.
  const versions = (settled.assetImageVersions ?? []).toSorted((one, other) => Number(other.isCurrent) - Number(one.isCurrent))
  const assetImageVersions = firstOfEach(versions, ({ entityId, blobHash, source, generationPrompt, generationSource }) => [
    ...[entityId, blobHash, source],
    ...[generationPrompt ?? null, generationSource ?? {}],
  ])
  return { ...settled, assetImageVersions }
}

function settleProduction(production: JsonRecord): JsonRecord {
  const { shows, shots, scriptShotLinks, draftAssets } = production
  return {
    ...production,
    shows: settleShows(shows),
    shots: settleShots(shots),
    scriptShotLinks: firstOfEach(readRows(scriptShotLinks), ({ shot_id }) => shot_id),
    draftAssets: settleDrafts(draftAssets),
  }
}

function settleShows(value: unknown): JsonRecord[] {
  const taken: { id: string; name: string }[] = []
  return readRows(value).map((show) => {
    // A deleted show keeps its title and doesn't block it for others; a live one is checked
    // against the live ones before it.
    if (show.deleted_at !== null) return show
    const title = createUniqueNumberedEntityName(toText(show.title), taken)
    taken.push({ id: toText(show.id), name: title })
    return { ...show, title }
  })
}

/** Of an episode's shots that have the same number the later ones move on. */
function settleShots(value: unknown): JsonRecord[] {
  const shots = readRows(value)
  const isLive = (shot: JsonRecord) => shot.deleted_at === null && typeof shot.shot_index === 'number'
  const byPlace = (one: JsonRecord, other: JsonRecord) =>
    Number(one.shot_index) - Number(other.shot_index) || toText(one.created_at).localeCompare(toText(other.created_at))
  const last = new Map<unknown, number>()
  const places = new Map<unknown, number>()
  for (const { id, episode_id, shot_index } of shots.filter(isLive).toSorted(byPlace)) {
    // Numbers 1, 1, 2 in an episode become 1, 2, 3, but 1, 1, 5 become 1, 2, 5: a shot moves only
    // as far as it must. The first of an episode keeps its number, as `-Infinity` is below it.
    const place = Math.max(Number(shot_index), (last.get(episode_id) ?? -Infinity) + 1)
    last.set(episode_id, place)
    places.set(id, place)
  }
  return shots.map((shot) => (places.has(shot.id) ? { ...shot, shot_index: places.get(shot.id) } : shot))
}

/** A canvas node keeps only its newest open draft in each project and world. */
function settleDrafts(value: unknown): JsonRecord[] {
  const drafts = readRows(value)
  const isOpen = (draft: JsonRecord) => draft.deleted_at === null && draft.status === 'draft' && draft.source_node_id !== null
  const changedAt = (draft: JsonRecord) => readString(draft, 'updated_at') ?? ''
  const newestFirst = drafts.filter(isOpen).toSorted((one, other) => changedAt(other).localeCompare(changedAt(one)))
  // Holds the row objects themselves, so the check below needs rows from this same `drafts` list.
  // The older ones are dismissed, not removed.
  const kept = new Set(firstOfEach(newestFirst, ({ project_id, world_id, source_node_id }) => [project_id, world_id, source_node_id]))
  return drafts.map((draft) => (isOpen(draft) && !kept.has(draft) ? { ...draft, status: 'dismissed' } : draft))
}

function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => unknown): Item[] {
  const seen = new Set<string>()
  return items.filter((item) => {
    // As JSON, lists and objects are compared by content; in objects the order of the properties
    // counts too.
    const key = JSON.stringify(keyOf(item))
    return !seen.has(key) && seen.add(key)
  })
}

const readRows = (value: unknown) => toList(value).map(toRecord)
