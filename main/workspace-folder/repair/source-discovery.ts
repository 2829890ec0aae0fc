import { lstat } from 'node:fs/promises'
import { dirname, join, relative, resolve } from 'node:path'
import Sqlite from 'better-sqlite3'
import { isBlobHash } from '#schema/blob-hash'
import { type JsonRecord, readString, toList, toRecord } from '#schema/record-reading'
import { isLocalCanvasMediaVersion, type LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import { PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import { type IdMap, rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { readJsonObject, RepairQueries } from '../../db'
import type { LocalStore } from '../../store'
import { findBlobHashesInText } from '../../store/repair/silent-repair-application'
import { captureWorkspaceScopeCache, mapWorkspaceScopeCache, type Row } from '../../store/folders/workspace-scope-cache'
import { accessibleScopes, conflictRecoveryRoot, hasFormat, hasTexts, readWorkspaceMarker } from '../formats'
import { isInside } from '../paths'
import {
  databaseCopyName,
  filesystemCopyName,
  localVersionName,
  readRecordedProject,
  readRecoveryRecord,
  recoveryRecordName,
  type RepairIdentity,
} from '../recovery'
import { hasOwnMarker, readFolderCopy, readScopeWorld, type RepairScope } from './folder-copies'
import type { PreviousIdentity } from './isolation-journal'
import { createSource, listSafeDirectories, mergeById, ReadReports, type RepairSource, safePath } from './repair-sources'

export interface DiscoveryOptions {
  previous?: PreviousIdentity
  /** Another account has repaired the content that all share. */
  skipLocalShared: boolean
  /** A repair that is resumed reads the sources that it was planned from, and no newer ones. */
  sourceKeys?: readonly string[]
}

/** Reads every backup of the mounted folder, the latest first. It writes nothing. */
export async function discoverWorkspaceSilentRepairSources(store: LocalStore, repair: RepairIdentity, options: DiscoveryOptions) {
  const { rootPath } = repair
  const { previous, skipLocalShared, sourceKeys } = options
  if ((await readWorkspaceMarker(rootPath))?.workspaceId !== repair.rootWorkspaceId) {
    throw new Error('Silent repair requires a verified current Workspace root.')
  }
  const scopes = accessibleScopes(store, rootPath).flatMap((scope): RepairScope[] => {
    const { id, kind, ownerId } = scope.workspace
    if (kind === 'personal') return ownerId && ownerId === repair.ownerId ? [{ ...scope, workspaceIds: [id] }] : []
    return skipLocalShared ? [] : [{ ...scope, workspaceIds: previous ? [id, previous.localWorkspaceId] : [id] }]
  })
  const reports = new ReadReports()
  const isSelected = (key: string) => sourceKeys?.includes(key) ?? true
  const sources: RepairSource[] = []

  for (const folder of await listSafeDirectories(rootPath, conflictRecoveryRoot(rootPath))) {
    const key = join(folder, localVersionName)
    await reports.attempt(key, async () => {
      if (!isSelected(key) || !(await safePath(rootPath, key))) return
      const source = createSource(key, (await lstat(folder)).mtime.toISOString())
      await readFolderCopy(source, scopes, reports, { allowMissingMarker: true })
      sources.push(source)
    })
  }

  const own = store.workspaces.getWorkspaceRecoveryDirectory()
  const recoveryRoot = dirname(own)
  for (const ownerFolder of new Set([own, ...(skipLocalShared ? [] : await listSafeDirectories(recoveryRoot, recoveryRoot))])) {
    for (const folder of await listSafeDirectories(recoveryRoot, ownerFolder)) {
      const key = join(folder, recoveryRecordName)
      if (!isSelected(key) && !isSelected(join(folder, filesystemCopyName))) continue
      await reports.attempt(key, async () => {
        if (!(await safePath(recoveryRoot, key))) return
        const { record: outline, readEntry } = await readRecoveryRecord(key)
        // Before the entries are read: those of a large library take long.
        if (!isRecordOfRoot(outline, repair, previous)) return
        const record: JsonRecord = {
          ...outline,
          projects: toList(outline.projects).map(readEntry),
          worlds: toList(outline.worlds).map(readEntry),
        }
        const permitted = record.ownerId === repair.ownerId ? scopes : scopes.filter(({ workspace }) => workspace.kind === 'local_shared')
        const found = permitted.length > 0 ? await readBackup(store, rootPath, folder, record, permitted, reports) : []
        sources.push(...found.filter(({ sourceKey }) => isSelected(sourceKey)))
      })
    }
  }
  sources.sort((one, other) => other.capturedAt.localeCompare(one.capturedAt) || one.sourceKey.localeCompare(other.sourceKey))
  return { sources: previous ? sources.map((source) => withCurrentIds(source, previous)) : sources, reports }
}

function isRecordOfRoot(record: unknown, repair: RepairIdentity, previous: PreviousIdentity | undefined): record is JsonRecord {
  if (!hasFormat(record, 'tovan-workspace-recovery') || !hasTexts(record, 'rootPath')) return false
  if (resolve(record.rootPath) !== resolve(repair.rootPath) || ![record.projects, record.worlds].every(Array.isArray)) return false
  const rootId = readString(record, 'rootWorkspaceId')
  return rootId ? rootId === repair.rootWorkspaceId || rootId === previous?.rootWorkspaceId : record.ownerId === repair.ownerId
}

/** A backup of the store is two sources: its records, and its copy of the folder. */
async function readBackup(
  store: LocalStore,
  rootPath: string,
  folder: string,
  record: JsonRecord,
  scopes: RepairScope[],
  reports: ReadReports,
) {
  const capturedAt = readString(record, 'createdAt') ?? (await lstat(folder)).mtime.toISOString()
  const recorded = createSource(join(folder, recoveryRecordName), capturedAt)
  const copy = createSource(join(folder, filesystemCopyName), capturedAt)
  const allowed = new Set(scopes.flatMap(({ workspaceIds }) => workspaceIds))
  const [projects, worlds] = [toList(record.projects), toList(record.worlds)]
  recorded.projects = projects
    .flatMap((entry) => readRecordedProject(entry, allowed) ?? [])
    .map((entry) => ({ ...entry, mediaVersions: [] }))
  recorded.worlds = worlds.flatMap((entry) => readScopeWorld(toRecord(entry).bundle, scopes) ?? [])
  if (recorded.projects.length < projects.length || recorded.worlds.length < worlds.length) reports.skipped.add(recorded.sourceKey)
  if (await safePath(folder, copy.sourceKey)) await readFolderCopy(copy, scopes, reports, { allowMissingMarker: false })
  const databasePath = join(folder, databaseCopyName)
  if (await safePath(folder, databasePath)) await reports.attempt(databasePath, () => readDatabaseCopy(databasePath, [recorded, copy]))

  const wanted = findBlobHashesInText(JSON.stringify([recorded, { ...copy, media: [] }]))
  const legacyRoot = store.workspaces.getLegacyAssetStorageRoot()
  for (const entry of toList(record.media)) {
    if (!hasTexts(entry, 'blobHash', 'filePath') || !wanted.has(entry.blobHash)) continue
    const { blobHash, filePath } = entry
    const scope = scopes.find((candidate) => isInside(candidate.rootPath, filePath))
    const copied = join(copy.sourceKey, relative(rootPath, filePath))
    if (scope && !copy.media.some((file) => file.filePath === copied) && (await hasOwnMarker(copy.sourceKey, scope))) {
      await reports.verify(copy, folder, { blobHash, filePath: copied })
    }
    if (record.legacyMediaRoot === legacyRoot && isInside(legacyRoot, filePath))
      await reports.verify(recorded, legacyRoot, { blobHash, filePath })
  }
  recorded.media.unshift(...copy.media)
  return [recorded, copy]
}

/** What no file holds: productions, the versions of images, and all that is known of drafts. */
async function readDatabaseCopy(path: string, sources: readonly RepairSource[]): Promise<void> {
  for (const companion of ['-wal', '-shm']) await safePath(dirname(path), path + companion)
  const db = new Sqlite(path, { readonly: true, fileMustExist: true })
  try {
    db.pragma('query_only = ON')
    for (const source of sources) {
      for (const entry of source.projects) {
        entry.productionCache = captureWorkspaceScopeCache(db, entry.project.workspaceId, [entry.project.id])
        entry.mediaVersions = mergeById(entry.mediaVersions, entry.productionCache.canvas_media_versions.flatMap(toMediaVersion))
      }
      const drafts = source.worlds.flatMap(({ world }) => new RepairQueries(db).listWorldDrafts(world.id, world.workspaceId))
      source.worldDrafts = mergeById(source.worldDrafts, drafts)
    }
  } finally {
    db.close()
  }
}

function toMediaVersion(row: Row): LocalCanvasMediaVersion[] {
  const version = {
    id: row.id,
    projectId: row.project_id,
    windowId: row.window_id,
    mediaKind: row.media_kind,
    blobHash: row.blob_hash,
    source: row.source,
    mimeType: row.mime_type,
    sizeBytes: row.size_bytes,
    width: row.width,
    height: row.height,
    durationSeconds: row.duration_seconds,
    generationRunId: null,
    generationTaskId: null,
    generationSnapshot: readJsonObject(String(row.generation_snapshot_json)),
    isCurrent: row.is_current === 1,
    createdAt: row.created_at,
  }
  return isLocalCanvasMediaVersion(version) && isBlobHash(version.blobHash) ? [version] : []
}

/** What belonged to the folder's local workspace before an isolation gets the ids that the isolation gave it. */
function withCurrentIds(source: RepairSource, { localWorkspaceId, replacements }: PreviousIdentity): RepairSource {
  const ids: IdMap = new Map(replacements)
  const formerWorldIds = new Set<unknown>(source.worlds.flatMap(({ world }) => (world.workspaceId === localWorkspaceId ? world.id : [])))
  return {
    ...source,
    worlds: source.worlds.map((bundle) => (formerWorldIds.has(bundle.world.id) ? rewriteJsonValue(bundle, ids) : bundle)),
    worldDrafts: source.worldDrafts.map((row) => (formerWorldIds.has(row.world_id) ? rewriteRow(row, ids) : row)),
    projects: source.projects.map(({ productionCache, ...entry }) => {
      if (entry.project.workspaceId !== localWorkspaceId) return { ...entry, productionCache }
      const rewritten = rewriteJsonValue(entry, ids)
      return {
        ...rewritten,
        project: { ...rewritten.project, documentStorageKey: PROJECT_DOCUMENT_STORAGE_PREFIX + rewritten.project.id },
        productionCache: productionCache && mapWorkspaceScopeCache(productionCache, (rows) => rows.map((row) => rewriteRow(row, ids))),
      }
    }),
  }
}

/** Unlike in an isolation, a reference that the map lacks stays: the plan may restore what it points to. */
function rewriteRow(row: Row, ids: IdMap): Row {
  const rewrite = (column: string, value: unknown) => {
    try {
      return column.endsWith('_json') ? JSON.stringify(rewriteJsonValue(JSON.parse(String(value)), ids)) : rewriteJsonValue(value, ids)
    } catch {
      return value
    }
  }
  return Object.fromEntries(Object.entries(row).map(([column, value]) => [column, value === null ? null : rewrite(column, value)]))
}
