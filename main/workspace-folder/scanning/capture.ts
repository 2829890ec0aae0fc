import { lstatSync } from 'node:fs'
import { basename, join, relative, sep } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { LocalStore } from '../../store'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import {
  accessibleScopes,
  type EntityKind,
  isIgnoredName,
  listEntityDirectories,
  type ProjectManifest,
  projectManifestName,
  readEntityId,
  readOptionalDirectoryEntries,
  readProjectManifest,
  readWorldManifest,
  workspaceMarkerName,
  type WorkspaceScope,
  type WorkspaceSnapshot,
  type WorkspaceSnapshotEntry,
  type WorldManifest,
  worldManifestName,
} from '../formats'

/** The folder of a project or world. */
export interface EntityFolder {
  scope: WorkspaceScope
  kind: EntityKind
  directory: string
}

/** What such a folder held at one moment. */
export interface FolderRecord {
  kind: EntityKind
  /** Left out without a valid manifest. */
  id?: string
  /** By the path from the folder. */
  entries: Map<string, Pick<WorkspaceSnapshotEntry, 'kind' | 'sizeBytes' | 'modifiedAtMs'>>
  /** Set while the store doesn't know yet that somebody else has renamed the folder: the name that both last agreed on. */
  formerName?: string
  /** For the former place of an entity that is elsewhere by now. Something may be left there, or come there yet. */
  formerId?: string
}

export const manifestNames = { project: projectManifestName, world: worldManifestName }
const SLICE_MS = 12

const FOLDER = { kind: 'directory', sizeBytes: 0, modifiedAtMs: 0 } as const

export function entityIdentity(kind: EntityKind, id: string): string {
  return `${kind}:${id}`
}

export function readEntityManifest(directory: string, kind: EntityKind): Promise<ProjectManifest | WorldManifest | undefined> {
  return kind === 'project' ? readProjectManifest(directory) : readWorldManifest(directory)
}

/** Worlds come first, since projects are bound to them. */
export async function listScopeEntities(scope: WorkspaceScope): Promise<EntityFolder[]> {
  const list = async (kind: EntityKind) =>
    (await listEntityDirectories(scope.rootPath, kind)).map((directory) => ({ scope, kind, directory }))
  return (await Promise.all([list('world'), list('project')])).flat()
}

/** Reads no file but the manifest, and not even that when it is as `known` has it. */
export async function captureEntityFolder(directory: string, kind: EntityKind, known?: FolderRecord): Promise<FolderRecord> {
  const entries: FolderRecord['entries'] = new Map()
  await walk(directory, '', entries)
  const name = manifestNames[kind]
  const isKnown = known?.id !== undefined && entries.has(name) && isSameEntry(entries.get(name), known.entries.get(name))
  return { kind, id: isKnown ? known.id : await readEntityId(directory, kind), entries }
}

export function holdsFiles({ entries }: FolderRecord): boolean {
  return [...entries.values()].some(({ kind }) => kind === 'file')
}

/** The record of a folder that somebody else has moved. */
export function followMove({ formerName, ...record }: FolderRecord, source: string, target: string): FolderRecord {
  const agreed = formerName ?? basename(source)
  return { ...record, ...(agreed !== basename(target) && { formerName: agreed }) }
}

export function isSameRecord(one: FolderRecord, other: FolderRecord | undefined): boolean {
  if (!other || one.id !== other.id || one.entries.size !== other.entries.size) return false
  for (const [path, entry] of one.entries) if (!isSameEntry(entry, other.entries.get(path))) return false
  return true
}

export async function captureFilesystemSnapshot(store: LocalStore, rootPath: string, workspaceId: string): Promise<WorkspaceSnapshot> {
  const records = new Map<string, FolderRecord>()
  for (const scope of accessibleScopes(store, rootPath)) {
    for (const { directory, kind } of await listScopeEntities(scope)) records.set(directory, await captureEntityFolder(directory, kind))
  }
  return { version: 1, rootPath, workspaceId, capturedAt: new Date().toISOString(), entries: toSnapshotEntries(rootPath, records) }
}

/** With the entry of the root marker as it is now. */
export function toSnapshotEntries(rootPath: string, records: ReadonlyMap<string, FolderRecord>): WorkspaceSnapshotEntry[] {
  const marker = readFileEntry(join(rootPath, workspaceMarkerName))
  const all: WorkspaceSnapshotEntry[] = marker ? [{ relativePath: workspaceMarkerName, ...marker }] : []
  for (const [directory, { kind, id, entries, formerName, formerId }] of records) {
    const relativePath = relative(rootPath, directory)
    const former = { ...(formerName !== undefined && { formerName }), ...(formerId !== undefined && { formerId }) }
    const identity = { entityKind: kind, ...(id !== undefined && { entityId: id }), ...former }
    all.push({ relativePath, ...FOLDER, ...identity })
    for (const [path, entry] of entries) all.push({ relativePath: relativePath + sep + path, ...entry })
  }
  const { compare } = new Intl.Collator()
  return all.sort((one, other) => compare(one.relativePath, other.relativePath))
}

/** By the folders' whole paths. */
export function toFolderRecords({ rootPath, entries }: WorkspaceSnapshot): Map<string, FolderRecord> {
  const records = new Map<string, FolderRecord>()
  for (const { relativePath, entityKind: kind, entityId: id, formerName, formerId } of entries) {
    const former = { ...(formerName !== undefined && { formerName }), ...(formerId !== undefined && { formerId }) }
    if (kind) records.set(relativePath, { kind, id, entries: new Map(), ...former })
  }
  for (const { relativePath, kind, sizeBytes, modifiedAtMs } of entries) {
    for (let end = relativePath.lastIndexOf(sep); end > 0; end = relativePath.lastIndexOf(sep, end - 1)) {
      const record = records.get(relativePath.slice(0, end))
      record?.entries.set(relativePath.slice(end + 1), { kind, sizeBytes, modifiedAtMs })
      if (record) break
    }
  }
  return new Map([...records].map(([path, record]) => [join(rootPath, path), record]))
}

async function walk(directory: string, prefix: string, entries: FolderRecord['entries']): Promise<void> {
  const children = await readOptionalDirectoryEntries(directory)
  let sliceStart = performance.now()
  for (const child of children) {
    // On a network drive, the looks at a large folder take seconds together.
    if (performance.now() - sliceStart > SLICE_MS) {
      await setImmediate()
      sliceStart = performance.now()
    }
    if (isIgnoredName(child.name)) continue
    if (child.isSymbolicLink()) throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace content must not contain symbolic links.')
    const path = directory + sep + child.name
    const entry = child.isDirectory() ? FOLDER : readFileEntry(path)
    if (entry) entries.set(prefix + child.name, entry)
    if (entry === FOLDER) await walk(path, prefix + child.name + sep, entries)
  }
}

/** Not asynchronous: for a folder that was just listed, the hand-over to another thread takes several times as long as the look. */
function readFileEntry(path: string) {
  const found = lstatSync(path, { throwIfNoEntry: false })
  return found?.isFile() ? ({ kind: 'file', sizeBytes: found.size, modifiedAtMs: found.mtimeMs } as const) : undefined
}

function isSameEntry(one: { sizeBytes: number; modifiedAtMs: number } | undefined, other: typeof one): boolean {
  return one?.sizeBytes === other?.sizeBytes && one?.modifiedAtMs === other?.modifiedAtMs
}
