/*
 * Undoes a conflict resolution from its backup. The record is checked against the account, the
 * mounted folder and the recovery state, then its projects and worlds are validated as a whole:
 * one bad entry rejects everything. Only then are the folders put back, and after them the sync
 * queue, the records and the baseline in one `store.recover` call. Canvases are validated early
 * but read again one by one when written, so that they are never all held at once.
 */
import { join, resolve } from 'node:path'
import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { isLocalProject, type LocalProject } from '#schema/records/project'
import type { WorldBundle } from '#schema/records/world'
import { readWorldBundle } from '#schema/worlds/read-world-bundle'
import { type CheckpointEntity, readSyncCheckpoint, rollBackSyncQueue } from '../../db'
import type { LocalStore } from '../../store'
import type { WorldProjectBinding } from '../../db'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { isBindingList } from '../../store/worlds/world-archive'
import { hasFormat, hasTexts, parseWorkspaceSnapshot, readWorkspaceMarker } from '../formats'
import { assertSafeWorkspacePath, isInside } from '../paths'
import { findLiveEntity } from '../recycle-bin'
import { putFilesystemVersionBack } from './filesystem-version'
import { databaseCopyName, mappedWorkspaceIds, recoveryRecordName } from './recovery-backup'
import { readRecoveryRecord } from './recovery-record'

export interface RecordedProject {
  project: LocalProject
  document: JsonRecord | null
}

/** All canvases together may be larger than the memory. */
interface ProjectToRestore {
  project: LocalProject
  /**
   * Reads and parses the entry anew at each call, so a caller should hold the result no longer
   * than needed.
   */
  readDocument: () => JsonRecord | null
}

interface RecordedWorld {
  bundle: WorldBundle
  bindings: WorldProjectBinding[]
}

/** Puts the store, and the folders that were moved aside, back as they were before a resolution. Every check comes before the first write. */
export async function restoreRecoveryClientRecords(store: LocalStore, rootPath: string, path: string): Promise<void> {
  const directory = store.workspaces.getWorkspaceRecoveryDirectory()
  // The path is checked before anything is read from it.
  if (!isInside(directory, path)) throw workspaceFailure('WORKSPACE_RECOVERY_RECORD_INVALID', 'Invalid recovery record path.')
  for (const name of [recoveryRecordName, databaseCopyName]) await assertSafeWorkspacePath(directory, join(path, name))
  const { record, readEntry } = await readRecoveryRecord(join(path, recoveryRecordName))
  const state = toRecord(store.workspaces.getWorkspaceRecoveryState())
  const names = (written: unknown, expected: string) => typeof written === 'string' && resolve(written) === resolve(expected)
  // The folder must be the same in the record, in the recovery state and in the store's present
  // setting, and the state must name this very backup. Paths are resolved first, so that a
  // different spelling of one folder does no harm.
  const isOurs =
    hasFormat(record, 'tovan-workspace-recovery') &&
    record.ownerId === store.getAccessContext().userId &&
    [record.rootPath, state.rootPath, store.workspaces.getLocalWorkspaceFolderPath()].every((written) => names(written, rootPath)) &&
    names(state.path, path) &&
    [record.projects, record.worlds].every(Array.isArray)
  if (!isOurs) throw workspaceFailure('WORKSPACE_RECOVERY_RECORD_INVALID', 'Recovery record ownership is invalid.')
  const baseline = parseWorkspaceSnapshot(state.baseline)
  requireRootIdentity(record, baseline?.workspaceId, (await readWorkspaceMarker(rootPath))?.workspaceId)
  const { projects, worlds } = readRecordedEntities(store, record, readEntry)

  const entities = [
    ...projects.map(({ project }): CheckpointEntity => ({ workspaceId: project.workspaceId, entityType: 'project', entityId: project.id })),
    ...worlds.map(
      ({ bundle: { world } }): CheckpointEntity => ({ workspaceId: world.workspaceId, entityType: 'world', entityId: world.id }),
    ),
  ]
  // Read before the folders are touched, so that an unreadable database copy leaves them as they
  // are.
  const checkpoint = readSyncCheckpoint(join(path, databaseCopyName), entities)
  // This has to be awaited, so it comes before the callback below, which runs without waiting.
  // Within that callback, `readDocument` reads the record with synchronous calls.
  await putFilesystemVersionBack(store, rootPath, path)
  store.recover(() => {
    rollBackSyncQueue(store.db, checkpoint)
    writeRecords(store, projects, worlds)
    // The resolution has cleared it, and the next choice of this folder must find the conflict again.
    if (baseline) store.workspaces.setLocalWorkspaceFolderSnapshot(baseline)
  })
}

/**
 * Answers undefined for an entry that is malformed or belongs to no allowed workspace. The caller
 * notices the gap by counting.
 */
export function readRecordedProject(entry: unknown, workspaceIds: ReadonlySet<string>): RecordedProject | undefined {
  const { project, document } = toRecord(entry)
  if (!hasTexts(project, 'workspaceId') || !isLocalProject(project) || project.id === '' || !workspaceIds.has(project.workspaceId))
    return undefined
  // Null is valid: the backup writes it for a canvas that couldn't be read.
  if (document !== null && !isCanvasDocument(document)) return undefined
  return { project: { ...project, activeWorldId: project.activeWorldId ?? null }, document }
}

/** Older records don't name their folder; the baseline of the conflict stands in for them. */
function requireRootIdentity(record: JsonRecord, baselineId: string | undefined, markerId: string | undefined): void {
  const recorded = record.rootWorkspaceId
  if (recorded !== undefined && recorded !== null && (typeof recorded !== 'string' || recorded === '')) {
    throw workspaceFailure('WORKSPACE_RECOVERY_RECORD_INVALID', 'Recovery record root identity is invalid; original records were retained.')
  }
  // Without a recorded id, the marker must exist and equal the baseline's. With one, only a
  // different marker counts as a change: "a" against "b" fails, while "a" against no marker
  // passes. A recorded null, written when the folder had no marker, passes too.
  const hasChanged = recorded === undefined ? !markerId || markerId !== baselineId : recorded && markerId && recorded !== markerId
  if (hasChanged)
    throw workspaceFailure('WORKSPACE_RECOVERY_RECORD_INVALID', 'Recovery record root identity changed; original records were retained.')
}

function readRecordedEntities(store: LocalStore, record: JsonRecord, readEntry: (entry: unknown) => unknown) {
  const allowed = mappedWorkspaceIds(store)
  const projects = toList(record.projects).flatMap((entry): ProjectToRestore[] => {
    // Called once here to validate the entry, keeping only the project, and again through
    // `readDocument` when the canvas is written.
    const read = () => readRecordedProject(readEntry(entry), allowed)
    const project = read()?.project
    return project ? [{ project, readDocument: () => read()?.document ?? null }] : []
  })
  const worlds = toList(record.worlds).flatMap((line): RecordedWorld[] => {
    const entry = readEntry(line)
    const bundle = isRecord(entry) && readWorldBundle(entry.bundle)
    return bundle && allowed.has(bundle.world.workspaceId) && isBindingList(entry.bindings) ? [{ bundle, bindings: entry.bindings }] : []
  })
  const projectHomes = new Map(projects.map(({ project }) => [project.id, project.workspaceId]))
  const worldHomes = new Map(worlds.map(({ bundle }) => [bundle.world.id, bundle.world.workspaceId]))
  // An entity that is gone from the store may be restored, but one that now lives in another
  // workspace rejects the record.
  const hasStayed = (kind: 'project' | 'world', homes: Map<string, string>) =>
    [...homes].every(([id, workspaceId]) => (findLiveEntity(store, kind, id)?.workspaceId ?? workspaceId) === workspaceId)
  // Comparing sizes finds both rejected entries and repeated ids: three entries, two of them with
  // one id, give a map of two. Beyond that, each binding must name a recorded project in its
  // world's workspace, and each active world must be recorded in its project's workspace.
  const isSound =
    projectHomes.size === toList(record.projects).length &&
    worldHomes.size === toList(record.worlds).length &&
    worlds.every(({ bundle, bindings }) => bindings.every(({ id }) => projectHomes.get(id) === bundle.world.workspaceId)) &&
    projects.every(({ project }) => !project.activeWorldId || worldHomes.get(project.activeWorldId) === project.workspaceId) &&
    hasStayed('project', projectHomes) &&
    hasStayed('world', worldHomes)
  if (!isSound)
    throw workspaceFailure(
      'WORKSPACE_RECOVERY_RECORD_INVALID',
      'Recovery record identity or contents are invalid; original records were retained.',
    )
  return { projects, worlds }
}

function writeRecords(store: LocalStore, projects: readonly ProjectToRestore[], worlds: readonly RecordedWorld[]): void {
  // Worlds come before the projects that may name them as active, and bindings last, when both
  // sides exist.
  for (const { bundle } of worlds) {
    // A world that is gone is restored first, since the replacement then runs for both cases.
    if (!findLiveEntity(store, 'world', bundle.world.id)) store.worldArchive.restoreArchivedWorldFromRecycleBin(bundle)
    store.worlds.replaceWorldBundle(bundle)
  }
  for (const { project, readDocument } of projects) {
    // The only place where a canvas is loaded for writing, one project at a time.
    const document = readDocument()
    if (!findLiveEntity(store, 'project', project.id)) {
      store.projects.restoreProjectFromRecycleBin(project, document)
      continue
    }
    // A project that is still live gets back its name, active world and canvas. If the recorded
    // canvas is null, the present one stays.
    store.projects.renameProject(project.id, project.name)
    store.projects.setProjectActiveWorldId(project.id, project.activeWorldId)
    if (document) store.canvas.saveCanvasDocument(project.id, document)
  }
  for (const { bundle, bindings } of worlds) store.worldArchive.restoreWorldProjectBindings(bundle.world.id, bindings)
}
