/*
 * Works out, without changing a file, how a workspace folder moves from one scope to another with
 * fresh ids. Managed JSON files are read recursively, their ids are collected into one replacement
 * map, and the store's rows for the source scope are captured and completed. Only when the map
 * holds the ids from files, marker and rows are cache, worlds and files rewritten through it. The
 * resulting journal pairs the former content of a file with its new content, so that whoever
 * applies it has both sides.
 */
import { randomUUID } from 'node:crypto'
import { basename, join, relative, sep } from 'node:path'
import { isRecord, toList, toRecord } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import { readWorldBundle } from '#schema/worlds/read-world-bundle'
import { rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { RepairQueries } from '../../db'
import type { LocalStore } from '../../store'
import { rewriteWorkspaceScopeCache, type Row, type WorkspaceScopeCache } from '../../store/folders/workspace-scope-cache'
import {
  canvasFileName,
  entityDirectoryKind,
  localScopeDirectoryName,
  mediaVersionListName,
  parseProjectManifest,
  parseWorkspaceMarker,
  parseWorldManifest,
  type ProjectManifest,
  projectManifestName,
  readJson,
  readOptionalDirectoryEntries,
  readScopeMarker,
  scopeMarkerName,
  trashDirectoryName,
  type WorkspaceMarker,
  workspaceMarkerName,
  worldFileName,
  type WorldManifest,
  worldManifestName,
} from '../formats'
import { assertSafeWorkspacePath, pathExists } from '../paths'
import { itemManifestName, nodeFileName } from '../recycle-bin'
import { toDraftRows } from './folder-copies'
import { addIsolatedIds, isolatedId, listBundleIds, type ScopeIsolationJournal } from './isolation-journal'
import { listNestedIds } from './repair-content'

/**
 * A JSON file whose ids take part in the isolation.
 */
interface ManagedFile {
  /** From the root. */
  path: string
  /**
   * The parsed content, an object or an array; listManagedFiles throws on anything else.
   */
  before: unknown
}

/**
 * These three tell whose folder it is. The others are rewritten too, but have no say in ownership.
 */
const ENTITY_FILES = [projectManifestName, worldManifestName, worldFileName]
const MANAGED_FILES = [...ENTITY_FILES, canvasFileName, scopeMarkerName, itemManifestName, nodeFileName, mediaVersionListName]

/**
 * The order matters: lookups between manifests, worlds and rows need the former ids on all sides,
 * so the rewriting waits until the return statement.
 */
export async function planIsolation(
  store: LocalStore,
  root: string,
  sourceScope: string,
  targetScope: string,
): Promise<ScopeIsolationJournal> {
  const local = join(root, localScopeDirectoryName)
  const scopeMarker = await readScopeMarker(local)
  // The target is accepted as well as the source, so a folder whose scope marker already names the
  // new owner can still be planned. Any other owner or kind stops the plan before the managed
  // files are read.
  if (scopeMarker && (scopeMarker.kind !== 'local_shared' || ![sourceScope, targetScope].includes(scopeMarker.workspaceId))) {
    throw new Error('Cannot isolate a directory with a different scope owner.')
  }
  const files = (await pathExists(local)) ? await listManagedFiles(root, local, sourceScope) : []
  // Seeding the map with the scope itself makes the rewriting change workspace references along
  // with the entity ids.
  const ids = new Map([[sourceScope, targetScope]])
  addIsolatedIds(ids, targetScope, files.flatMap(listFileIds))

  // Null stands for a folder without a marker, and ends up as `before` in the journal.
  const markerFile = (await readJson(join(root, workspaceMarkerName))) ?? null
  const oldMarker = parseWorkspaceMarker(markerFile)
  const marker = createMarker(oldMarker, sourceScope, targetScope)
  // createMarker hands back the same object when the folder already belongs to the target, so
  // comparing references is enough to see that the local workspace id stays.
  if (oldMarker && oldMarker !== marker) ids.set(oldMarker.workspaceId, marker.workspaceId)

  // Files in the recycle bin get new ids like the rest, but must not supply live projects or
  // worlds for the cache.
  const active = files.filter(({ path }) => !path.split(sep).includes(trashDirectoryName))
  const manifests = active.flatMap(({ before }) => parseProjectManifest(before) ?? [])
  const worlds = active.flatMap(({ before }) => readWorldBundle(before) ?? [])
  const cache = store.workspaces.captureWorkspaceScopeCache(
    sourceScope,
    manifests.map(({ projectId }) => projectId),
  )
  // Changes the captured rows in place. It has to precede the rewriting, since rows, manifests and
  // worlds are matched by their former ids.
  for (const row of cache.projects) {
    const manifest = manifests.find(({ projectId }) => projectId === row.id)
    if (manifest) row.active_world_id = findActiveWorld(row, manifest, cache, worlds)
  }
  const worldManifests = active.flatMap(({ before }) => parseWorldManifest(before) ?? [])
  // A manifest whose world file is absent or unreadable adds no drafts, as its world isn't in the
  // journal either.
  for (const manifest of worldManifests.filter(({ worldId }) => worlds.some(({ world }) => world.id === worldId))) {
    // The growing list is passed as the known one, so a draft added for one manifest isn't added
    // again for the next.
    cache.world_draft_assets.push(...listShownDrafts(store, manifest, cache.world_draft_assets))
  }
  // Comes after the drafts were added. Earlier, the ids of those rows would be missing from the
  // map.
  addIsolatedIds(
    ids,
    targetScope,
    Object.values(cache).flatMap((rows) => rows.map(({ id }) => id)),
  )
  // The map is spread into pairs, from which `new Map` can rebuild it.
  return {
    root,
    targetScope,
    replacements: [...ids],
    cache: rewriteWorkspaceScopeCache(cache, ids),
    worlds: rewriteJsonValue(worlds, ids),
    // The marker comes first: from then on, no other computer writes there under the former ids.
    changes: [
      { path: workspaceMarkerName, before: markerFile, after: marker },
      ...files.map((file) => ({ ...file, after: rewriteJsonValue(file.before, ids) })),
    ],
  }
}

/** The same on every computer. Another one may be opening the folder at this moment, and have written it. */
function createMarker(former: WorkspaceMarker | undefined, sourceScope: string, targetScope: string): WorkspaceMarker {
  // Planning again after the marker was switched changes nothing: no new id and no further entry
  // in the history.
  if (former?.logicalWorkspaceId === targetScope) return former
  const marker = { format: 'tovan-workspace-directory', version: 1, logicalWorkspaceId: targetScope } as const
  // Only a folder without a marker gets a random id. With one, the new id is derived from the
  // target scope and the former id.
  if (!former) return { ...marker, workspaceId: `local_workspace_${randomUUID()}`, createdAt: new Date().toISOString() }
  // The history runs from the latest to the earliest. A marker with id B and the history [A]
  // becomes a new one with the history [B, A].
  const { workspaceId, createdAt, former: earlier = [] } = former
  return {
    ...marker,
    workspaceId: isolatedId(targetScope, workspaceId),
    createdAt,
    former: [{ workspaceId, logicalWorkspaceId: sourceScope }, ...earlier],
  }
}

/** Without its row, a draft would look deleted, and its picture would go into the recycle bin. Those in `known` belong to projects. */
function listShownDrafts(store: LocalStore, manifest: WorldManifest, known: readonly Row[]): Row[] {
  // The stored row is preferred, as long as it is still a draft and not deleted. Otherwise the row
  // built from the manifest's asset stands in, so an asset listed there keeps a row.
  const rows = new RepairQueries(store.db).listWorldDrafts(manifest.worldId, manifest.workspaceId)
  return manifest.assets
    .flatMap((asset) => toDraftRows(manifest, asset))
    .filter(({ id }) => !known.some((row) => row.id === id))
    .map((draft) => rows.find((row) => row.id === draft.id && row.status === 'draft' && row.deleted_at === null) ?? draft)
}

/** The workspace that a manifest or a world file names. */
export function readNamedWorkspace(value: unknown): string | undefined {
  // The three parsers are tried in turn, and the first that recognises the value decides.
  // Undefined means that none of them did or that no workspace is named.
  return (parseProjectManifest(value) ?? parseWorldManifest(value) ?? readWorldBundle(value)?.world)?.workspaceId
}

/**
 * Chosen by file name alone. Canvas, scope marker and node files add no ids of their own, yet they
 * are rewritten with the ids that the others supply.
 */
export function listFileIds({ path, before }: ManagedFile): unknown[] {
  const { projectId, worldId, entityId, snapshot, assets } = toRecord(before)
  switch (basename(path)) {
    case projectManifestName:
      return [projectId]
    case worldManifestName:
      return [worldId]
    case worldFileName: {
      // An unreadable world file adds nothing here, but is still rewritten.
      const bundle = readWorldBundle(before)
      return bundle ? listBundleIds(bundle) : []
    }
    case itemManifestName:
      // Without a usable snapshot, even the entity's own id is left out.
      return isRecord(snapshot) ? [entityId, ...listNestedIds(snapshot)] : []
    case mediaVersionListName:
      return toList(assets).map((asset) => toRecord(asset).versionId)
    default:
      return []
  }
}

/** The folder of an entity of another workspace is left out as a whole. */
async function listManagedFiles(root: string, folder: string, sourceScope: string): Promise<ManagedFile[]> {
  // Runs for each folder before anything in it is read, subfolders included, because the function
  // calls itself for them.
  await assertSafeWorkspacePath(root, folder)
  // Ownership is only asked where an entity's folder can be. An entity file that names no
  // workspace counts as the source's; a single one that names another makes the folder and all
  // below it yield nothing.
  for (const name of entityDirectoryKind(folder) ? ENTITY_FILES : []) {
    if ((readNamedWorkspace(await readJson(join(folder, name))) ?? sourceScope) !== sourceScope) return []
  }
  const files: ManagedFile[] = []
  for (const entry of await readOptionalDirectoryEntries(folder)) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) files.push(...(await listManagedFiles(root, path, sourceScope)))
    if (!entry.isFile() || !MANAGED_FILES.includes(entry.name)) continue
    const before = await readJson(path)
    // Skipping such a file would leave former ids behind in a folder that otherwise has new ones,
    // so the whole plan fails.
    if (typeof before !== 'object' || before === null) throw new Error(`Cannot isolate invalid Workspace metadata: ${path}`)
    // Relative to the root and not to the folder at hand, whatever the depth of the recursion.
    files.push({ path: relative(root, path), before })
  }
  return files
}

/** Older manifests don't name the world: then it is the one of the project's shows, or the one that has its name. */
function findActiveWorld(
  row: Row,
  manifest: ProjectManifest,
  { shows }: WorkspaceScopeCache,
  bundles: readonly WorldBundle[],
): string | null {
  const worlds = bundles.map(({ world }) => world)
  // A manifest that speaks of its world is final: null, or an id that no readable world has, gives
  // null and no guess is made.
  if (manifest.activeWorldId !== undefined) return worlds.find(({ id }) => id === manifest.activeWorldId)?.id ?? null
  // From the strongest hint to the weakest. A hint counts only if it points to exactly one world:
  // with 0, 2 and 1 matches, the third decides, and with 0, 2 and 2 the answer is null.
  const guesses = [
    worlds.filter(({ id }) => id === row.active_world_id),
    worlds.filter(({ id }) => shows.some((show) => show.project_id === row.id && show.world_id === id)),
    worlds.filter(({ name }) => name === manifest.name),
  ]
  return guesses.find((found) => found.length === 1)?.[0]?.id ?? null
}
