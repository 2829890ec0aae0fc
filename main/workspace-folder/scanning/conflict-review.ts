/*
 * Decides whether a workspace folder on disk can be taken as it is, by holding a fresh snapshot of
 * it against a baseline snapshot and the store. The review first moves the baseline's entries to
 * where renamed folders now stand, then collects fault codes and change counts. Only when these
 * speak against the folder is it checked for equivalence, and only if that fails does the caller
 * get a conflict with the contents of both sides. The files written here are missing markers, once
 * the folder has proved equivalent.
 */
import { join, relative, sep } from 'node:path'
import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import { isEqual } from '#schema/is-equal'
import { toList } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import { readWorldBundle } from '#schema/worlds/read-world-bundle'
import type { LocalStore } from '../../store'
import {
  accessibleScopes,
  atomicWriteJson,
  canvasFileName,
  compareSnapshots,
  createScopeMarker,
  entityDirectoryName,
  type EntityKind,
  readJson,
  readScopeMarker,
  readWorkspaceMarker,
  scopeMarkerName,
  type SnapshotChanges,
  workspaceMarkerName,
  type WorkspaceScope,
  type WorkspaceScopeMarker,
  type WorkspaceSnapshot,
  worldAssetDirectoryNames,
  worldFileName,
} from '../formats'
import { assertSafeWorkspacePath, lstatOrNull } from '../paths'
import { captureFilesystemSnapshot, entityIdentity, type FolderRecord, manifestNames, toFolderRecords } from './capture'

/**
 * Nodes are the windows of canvas documents; world assets are characters, scenes and props added
 * up.
 */
type ContentCounts = Record<'projectCount' | 'worldCount' | 'nodeCount' | 'worldAssetCount', number>

export type LocalWorkspaceConflict = Record<keyof SnapshotChanges, number> & {
  contents: { client: ContentCounts; filesystem: ContentCounts }
  /** Only when the folder is damaged, not when it merely differs. */
  reasonCodes?: string[]
}

export interface StoredEntity {
  kind: EntityKind
  id: string
  name: string
  updatedAt: string
  scope: WorkspaceScope
}

/** The worlds, and then the projects, that belong in the folder. */
export function listMappedEntities(store: LocalStore, rootPath: string): StoredEntity[] {
  const scopes = new Map(accessibleScopes(store, rootPath).map((scope) => [scope.workspace.id, scope]))
  return (['world', 'project'] as const).flatMap((kind) =>
    (kind === 'world' ? store.worlds.listWorlds() : store.projects.listProjects()).flatMap(({ id, name, updatedAt, workspaceId }) => {
      const scope = scopes.get(workspaceId)
      return scope ? { kind, id, name, updatedAt, scope } : []
    }),
  )
}

/** Stands in for a baseline that was never stored. */
export function createExpectedClientSnapshot(store: LocalStore, rootPath: string, workspaceId: string): WorkspaceSnapshot {
  const entries = listMappedEntities(store, rootPath).map(({ kind, id, name, scope }) => {
    // The path follows from the entity's present name, so a folder that still has an older one is
    // matched by identity later. Size and time are zero, since no file is measured.
    const relativePath = join(scope.relativeRoot, entityDirectoryName(name, `.${kind}`))
    return { relativePath, kind: 'directory' as const, sizeBytes: 0, modifiedAtMs: 0, entityKind: kind, entityId: id }
  })
  return { version: 1, rootPath, workspaceId, capturedAt: new Date().toISOString(), entries }
}

/** What keeps the folder from being taken as it is. In another folder than the remembered one, every difference counts. */
export async function reviewChosenFolder(
  store: LocalStore,
  baseline: WorkspaceSnapshot,
  { isAnother }: { isAnother: boolean },
): Promise<LocalWorkspaceConflict | undefined> {
  const current = await captureFilesystemSnapshot(store, baseline.rootPath, baseline.workspaceId)
  const aligned = alignRenamedEntities(baseline, current)
  const reasonCodes = await listStructuralFaults(store, aligned, current)
  const changes = compareSnapshots(aligned, current)
  const differs = isAnother && Object.values(changes).some((count) => count > 0)
  // In the remembered folder, changes alone are no conflict: 3 of them without a fault code give
  // undefined at once, while in another folder the same 3 lead on to the equivalence check. That
  // check gets the baseline unaligned, since it compares identities and not places.
  if ((reasonCodes.length === 0 && !differs) || (await acceptEquivalentFolder(store, baseline, current))) return undefined
  return { ...changes, contents: await countContents(store, current), ...(reasonCodes.length > 0 && { reasonCodes }) }
}

/** Whether the folder holds the same entities, all readable, with as much in them as the store has. Lost markers are then written again. */
export async function acceptEquivalentFolder(
  store: LocalStore,
  baseline: WorkspaceSnapshot,
  captured?: WorkspaceSnapshot,
): Promise<boolean> {
  const { rootPath, workspaceId } = baseline
  const current = captured ?? (await captureFilesystemSnapshot(store, rootPath, workspaceId))
  const [before, now] = [listIdentities(baseline), listIdentities(current)]
  // Ids must be present and unique before the two lists are compared; sorting takes out the order
  // of the folders.
  if (now.includes('') || new Set(now).size < now.length || !isEqual(before.sort(), now.sort())) return false
  const { client, filesystem } = await countContents(store, current)
  const marker = await readWorkspaceMarker(rootPath)
  // The same identities aren't enough: 2 projects with 5 nodes in the store against 2 with 4 in
  // the folder are refused. A missing root marker passes here and is written below, but one with
  // another workspace id doesn't.
  if (!isEqual(client, filesystem) || (marker && marker.workspaceId !== workspaceId)) return false
  for (const [directory, record] of toFolderRecords(current)) if ((await listDocumentFaults(directory, record)).length > 0) return false
  const unmarked: WorkspaceScope[] = []
  for (const scope of accessibleScopes(store, rootPath).filter((scope) => holdsEntitiesOf(current, scope))) {
    const scopeMarker = await readScopeMarker(scope.rootPath)
    // Noted first and written later, so that a foreign marker in a later scope leaves the folder
    // untouched.
    if (!scopeMarker) unmarked.push(scope)
    else if (!isMarkerOf(scopeMarker, scope)) return false
  }

  const rootMarker = { format: 'tovan-workspace-directory', version: 1, workspaceId, createdAt: new Date().toISOString() }
  if (!marker) await atomicWriteJson(join(rootPath, workspaceMarkerName), rootMarker)
  for (const scope of unmarked) {
    await assertSafeWorkspacePath(rootPath, scope.rootPath)
    await atomicWriteJson(join(scope.rootPath, scopeMarkerName), createScopeMarker(scope))
  }
  return true
}

/**
 * The separator keeps a sibling out: for the root `team`, `team/a` counts and `team2/a` doesn't.
 * Entries without an entity kind don't count.
 */
export function holdsEntitiesOf({ entries }: WorkspaceSnapshot, scope: WorkspaceScope): boolean {
  return entries.some(({ entityKind, relativePath }) => entityKind && relativePath.startsWith(scope.relativeRoot + sep))
}

export function isMarkerOf({ workspaceId, kind }: WorkspaceScopeMarker, { workspace }: WorkspaceScope): boolean {
  return workspaceId === workspace.id && kind === workspace.kind
}

async function listStructuralFaults(store: LocalStore, baseline: WorkspaceSnapshot, current: WorkspaceSnapshot): Promise<string[]> {
  const faults: string[] = []
  const marker = await readWorkspaceMarker(baseline.rootPath)
  // Without a marker the left side is undefined, which differs from the baseline's id as well, so
  // one comparison finds both cases.
  if (marker?.workspaceId !== baseline.workspaceId) faults.push(marker ? 'ROOT_MARKER_CHANGED' : 'ROOT_MARKER_MISSING')
  for (const scope of accessibleScopes(store, baseline.rootPath)) {
    const scopeMarker = await readScopeMarker(scope.rootPath)
    // Thrown rather than listed, and before the check for entities, so a foreign marker stops the
    // review even in a scope from which the baseline has nothing.
    if (scopeMarker && !isMarkerOf(scopeMarker, scope)) {
      throw new Error('The selected Workspace belongs to a different account. Its contents were not changed.')
    }
    if (!holdsEntitiesOf(baseline, scope)) continue
    if (!scopeMarker) faults.push('SCOPE_MARKER_MISSING')
    if (!(await lstatOrNull(scope.rootPath))?.isDirectory()) faults.push('SCOPE_DIRECTORY_MISSING')
  }
  // Folders without an id would all share one identity and pass for duplicates.
  const identities = listIdentities(current).filter(Boolean)
  if (new Set(identities).size < identities.length) throw new Error('Duplicate Workspace entity identity; no changes were applied.')
  const present = toFolderRecords(current)
  for (const [directory, known] of toFolderRecords(baseline)) {
    const found = present.get(directory)
    if (known.formerId !== undefined) continue
    // One code covers a folder that is gone, one whose id is missing or different, and a baseline
    // record that had no id itself. Past this point `found` exists.
    if (known.id === undefined || found?.id !== known.id) {
      faults.push('ENTITY_ID_MISSING')
      continue
    }
    faults.push(...(await listDocumentFaults(directory, found)))
    // Only an asset directory that the baseline has recorded can be lost, so a world that never
    // had it isn't at fault.
    const hasLost = (name: string) => known.kind === 'world' && known.entries.has(name) && !found.entries.has(name)
    if (Object.values(worldAssetDirectoryNames).some(hasLost)) faults.push('WORLD_CATEGORY_DIRECTORY_MISSING')
  }
  return [...new Set(faults)]
}

/**
 * Manifest and document are read separately, so one folder can yield both codes. A missing
 * document ends the check, as nothing is left to validate. A world document must also carry the id
 * of its folder; a canvas has no such test.
 */
async function listDocumentFaults(directory: string, { kind, id }: FolderRecord): Promise<string[]> {
  const faults = (await readJson(join(directory, manifestNames[kind]))) ? [] : ['ENTITY_MANIFEST_MISSING_OR_INVALID']
  const document = await readDocument(directory, kind)
  if (!document) return [...faults, 'ENTITY_DOCUMENT_MISSING_OR_INVALID']
  if (kind === 'project') return isCanvasDocument(document) ? faults : [...faults, 'CANVAS_DOCUMENT_INVALID']
  return readWorldBundle(document)?.world.id === id ? faults : [...faults, 'WORLD_DOCUMENT_INVALID']
}

async function countContents(store: LocalStore, current: WorkspaceSnapshot): Promise<LocalWorkspaceConflict['contents']> {
  const client = { projectCount: 0, worldCount: 0, nodeCount: 0, worldAssetCount: 0 }
  const filesystem = { ...client }
  const addProject = (counts: ContentCounts, document: unknown) => {
    // Counted even when the document can't be read: 2 projects, one with 3 windows and one
    // damaged, give 2 projects and 3 nodes.
    counts.projectCount++
    if (isCanvasDocument(document)) counts.nodeCount += toList(document.windows).length
  }
  const addWorld = (counts: ContentCounts, bundle: WorldBundle | null | undefined) => {
    counts.worldCount++
    if (bundle) counts.worldAssetCount += bundle.characters.length + bundle.scenes.length + bundle.props.length
  }
  for (const { kind, id } of listMappedEntities(store, current.rootPath)) {
    if (kind === 'project') addProject(client, store.canvas.getCanvasDocument(id))
    else addWorld(client, store.worlds.getWorld(id))
  }
  for (const [directory, { kind }] of toFolderRecords(current)) {
    if (kind === 'project') addProject(filesystem, await readDocument(directory, kind))
    else addWorld(filesystem, readWorldBundle(await readDocument(directory, kind)))
  }
  return { client, filesystem }
}

/** The baseline with each folder that was renamed on disk at its new place. */
function alignRenamedEntities(baseline: WorkspaceSnapshot, current: WorkspaceSnapshot): WorkspaceSnapshot {
  // Folders without an id share a key here, which does no harm, because a baseline record without
  // an id isn't looked up.
  const places = new Map([...toFolderRecords(current)].map(([directory, record]) => [identityOf(record), directory]))
  const moves = [...toFolderRecords(baseline)].flatMap(([directory, record]) => {
    const place = record.id === undefined ? undefined : places.get(identityOf(record))
    return place && place !== directory ? { from: relative(baseline.rootPath, directory), to: relative(baseline.rootPath, place) } : []
  })
  const entries = baseline.entries.map((entry) => {
    // With the separator on both sides, the folder's own entry matches as well as those beneath
    // it, but not a sibling whose name merely starts the same. When `a/Dawn.project` has become
    // `a/Dusk.project`, `a/Dawn.project/canvas.json` loses its first 14 characters and ends up as
    // `a/Dusk.project/canvas.json`.
    const move = moves.find(({ from }) => (entry.relativePath + sep).startsWith(from + sep))
    return move ? { ...entry, relativePath: move.to + entry.relativePath.slice(move.from.length) } : entry
  })
  return { ...baseline, entries }
}

/** Without the folders that somebody has renamed since: they stand under their new names, too. */
function listIdentities(snapshot: WorkspaceSnapshot): string[] {
  return [...toFolderRecords(snapshot).values()].filter(({ formerId }) => formerId === undefined).map(identityOf)
}

/** Empty for a folder without an id. */
function identityOf({ kind, id }: FolderRecord): string {
  return id === undefined ? '' : entityIdentity(kind, id)
}

function readDocument(directory: string, kind: EntityKind): Promise<unknown> {
  return readJson(join(directory, kind === 'project' ? canvasFileName : worldFileName))
}
