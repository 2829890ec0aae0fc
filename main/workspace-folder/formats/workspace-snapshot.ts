import { isOneOf, toList } from '#schema/record-reading'
import type { EntityKind } from './folder-names'
import { hasTexts } from './markers'

export type WorkspaceSnapshotEntry = {
  /** From the root, with the platform's separator. */
  relativePath: string
  kind: 'file' | 'directory'
  /** 0 for a directory, as is its time. */
  sizeBytes: number
  modifiedAtMs: number
  /** Only on the entry of an entity's folder itself. */
  entityKind?: EntityKind
  entityId?: string
  /** What it was called when the store last agreed to its name. Left out while it still is. */
  formerName?: string
  /** The entity that had its folder there before. */
  formerId?: string
}

/** What the folder held at one moment. */
export type WorkspaceSnapshot = {
  version: 1
  rootPath: string
  workspaceId: string
  capturedAt: string
  entries: WorkspaceSnapshotEntry[]
}

export interface SnapshotChanges {
  addedCount: number
  modifiedCount: number
  deletedCount: number
}

export function parseWorkspaceSnapshot(value: unknown): WorkspaceSnapshot | undefined {
  if (!hasTexts(value, 'rootPath', 'workspaceId', 'capturedAt') || value.version !== 1 || !Array.isArray(value.entries)) return undefined
  const { rootPath, workspaceId, capturedAt } = value
  return { version: 1, rootPath, workspaceId, capturedAt, entries: toList(value.entries).flatMap((entry) => parseEntry(entry) ?? []) }
}

/** It knows nothing of renames: they count as deletions and additions. */
export function compareSnapshots(baseline: WorkspaceSnapshot, current: WorkspaceSnapshot): SnapshotChanges {
  const [before, now] = [signaturesByPath(baseline), signaturesByPath(current)]
  const kept = [...now].filter(([path]) => before.has(path))
  return {
    addedCount: now.size - kept.length,
    modifiedCount: kept.filter(([path, signature]) => before.get(path) !== signature).length,
    deletedCount: before.size - kept.length,
  }
}

function snapshotEntrySignature({ kind, sizeBytes, modifiedAtMs }: WorkspaceSnapshotEntry): string {
  return `${kind}:${sizeBytes}:${modifiedAtMs}`
}

function signaturesByPath({ entries }: WorkspaceSnapshot): Map<string, string> {
  return new Map(entries.map((entry) => [entry.relativePath, snapshotEntrySignature(entry)]))
}

function parseEntry(entry: unknown): WorkspaceSnapshotEntry | undefined {
  if (!hasTexts(entry, 'relativePath')) return undefined
  const { relativePath, kind, sizeBytes, modifiedAtMs, entityKind, entityId, formerName, formerId } = entry
  if (!isOneOf(['file', 'directory'], kind) || typeof sizeBytes !== 'number' || typeof modifiedAtMs !== 'number') return undefined
  return {
    relativePath,
    kind,
    sizeBytes,
    modifiedAtMs,
    ...(isOneOf(['project', 'world'], entityKind) && { entityKind }),
    ...(typeof entityId === 'string' && entityId !== '' && { entityId }),
    ...(typeof formerName === 'string' && { formerName }),
    ...(typeof formerId === 'string' && { formerId }),
  }
}
