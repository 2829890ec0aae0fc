/*
 * Diffs two snapshots of a world into a list of changes for display. Each snapshot is first
 * flattened into a map from type and id to an entry, whose values hold just the fields that are to
 * be compared. The two maps are then matched by key: keys found in the later one become additions
 * or modifications, and keys left over in the earlier one become deletions. A snapshot that is
 * null or has no bundle record counts as empty, so comparing against null lists the whole world as
 * added or deleted.
 */
import type { WorldSyncChange } from '#bridge/sync'
import { isEqual } from '#schema/is-equal'
import { isRecord, type JsonRecord, readString, toList, toRecord, toText } from '#schema/record-reading'

interface Entry extends Pick<WorldSyncChange, 'entityType' | 'entityId' | 'name'> {
  values: JsonRecord
}

/** What was added, modified and deleted from one snapshot of a world to another. */
export function summarizeWorldSnapshotChanges(before: JsonRecord | null, after: JsonRecord | null): WorldSyncChange[] {
  const [earlier, later] = [snapshotEntries(before), snapshotEntries(after)]
  const changes: WorldSyncChange[] = []
  for (const [key, { values, ...entry }] of later) {
    const previous = earlier.get(key)?.values
    // A modified entity lists the fields that differ, so a world renamed from 'Harbour' to 'Mine'
    // gives ['name']. Added and deleted ones carry the single marker 'entity' instead. The list is
    // empty when nothing differs, and then no change is reported.
    const fields = previous ? Object.keys(values).filter((field) => !isEqual(values[field], previous[field])) : ['entity']
    if (fields.length > 0) changes.push({ ...entry, action: previous ? 'modify' : 'add', fields })
  }
  for (const [key, { values: _values, ...entry }] of earlier) {
    if (!later.has(key)) changes.push({ ...entry, action: 'delete', fields: ['entity'] })
  }
  return changes
}

export function readWorldName(payload: JsonRecord | undefined): string | undefined {
  return readString(toRecord(payload?.bundle).world, 'name')
}

function snapshotEntries(payload: JsonRecord | null): Map<string, Entry> {
  const entries = new Map<string, Entry>()
  if (!isRecord(payload?.bundle)) return entries
  const { bundle } = payload
  // A second row with the same type and id replaces the first, since the key is the same. An empty
  // name falls back to the id, so that an entry can still be told apart.
  const add = (entityType: string, id: unknown, name: unknown, values: JsonRecord) => {
    const entityId = toText(id)
    entries.set(`${entityType}:${entityId}`, { entityType, entityId, name: toText(name) || entityId, values })
  }
  const rows = (...lists: unknown[]) => lists.flatMap((list) => toList(list).filter(isRecord))
  // Asset rows point to their owner by id alone; this lookup lets an asset without a label appear
  // under the name of its character, scene or prop.
  const names = new Map(rows(bundle.characters, bundle.scenes, bundle.props).map(({ id, name }) => [id, name]))

  for (const { id, name, lore, style, status, revision } of rows([bundle.world])) {
    add('world', id, name, { name, lore, style, status, revision })
  }
  // The keys given to the values are the field names that callers see: a changed dna is reported
  // as 'description', a new primary sheet as 'image'.
  for (const { id, name, dna, primarySheetBlobHash: image, voiceProfile: voice, status, revision } of rows(bundle.characters)) {
    add('character', id, name, { name, description: dna, image, voice, status, revision })
  }
  for (const type of ['scene', 'prop']) {
    for (const { id, name, description, metadata, status, revision } of rows(bundle[`${type}s`])) {
      add(type, id, name, { name, description, metadata, status, revision })
    }
  }
  for (const { id, label, parentId, role, blobHash, revision } of rows(bundle.characterAssets, bundle.sceneAssets, bundle.propAssets)) {
    add('asset', id, label || names.get(parentId), { label, role, image: blobHash, revision })
  }
  for (const { id, label, kind, blobHash, revision } of rows(bundle.sharedAssets)) {
    add('asset', id, label || kind, { label, role: kind, image: blobHash, revision })
  }
  // Making another version current shows up as a status change on the versions whose isCurrent
  // flag changed.
  for (const version of rows(bundle.assetImageVersions)) {
    const { blobHash: image, description, basePrompt: prompt, generationPrompt, source } = version
    const status = version.isCurrent ? 'current' : 'history'
    add('asset', version.id, names.get(version.entityId), { image, description, prompt, generationPrompt, source, status })
  }
  // Drafts and generation states lie beside the bundle in the payload, not in it, yet they are
  // read only when the bundle is there.
  for (const { id, label, target_kind: type, prompt, blob_hash: image, status } of rows(payload.draftAssets)) {
    add('draft', id || 'draft', label || id || 'Draft', { type, name: label, prompt, image, status })
  }
  for (const { entityType, entityId, state, sourceProjectId: projectId, sourceWindowId: windowId } of rows(payload.generationStates)) {
    const id = `${toText(entityType) || 'asset'}:${toText(entityId) || 'generation'}`
    add('generation_state', id, names.get(entityId) ?? entityId, { generation: state, source: { projectId, windowId } })
  }
  return entries
}
