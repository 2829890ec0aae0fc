/*
 * Reads the markers that identify a workspace folder and the scopes inside it, and makes the
 * marker for a scope. The readers load JSON and pass it to parsers that answer undefined unless
 * format, version and the required texts fit. The small checks at the end narrow unknown JSON to
 * typed fields, and the manifests and media version lists use them too.
 */
import { join } from 'node:path'
import { isOneOf, isRecord, type JsonRecord, toList } from '#schema/record-reading'
import { readJson } from './atomic-files'
import { scopeMarkerName, workspaceMarkerName } from './folder-names'
import type { WorkspaceScope } from './workspace-scope'

export interface WorkspaceMarker {
  format: 'tovan-workspace-directory'
  version: 1
  /** The folder's own identity. */
  workspaceId: string
  /** The local shared workspace that is bound to the folder. */
  logicalWorkspaceId?: string
  createdAt: string
  /** What it was called before a computer gave its content ids of its own, latest first. The others that use it then know it again. */
  former?: FormerMarker[]
}

/**
 * Both ids are required here, though the logical one is optional in the marker itself.
 */
export type FormerMarker = Required<Pick<WorkspaceMarker, 'workspaceId' | 'logicalWorkspaceId'>>

export interface WorkspaceScopeMarker {
  format: 'tovan-workspace-scope'
  version: 1
  workspaceId: string
  kind: 'local_shared' | 'personal'
  ownerId?: string
  accountDirectoryName?: string
}

export function parseWorkspaceMarker(value: unknown): WorkspaceMarker | undefined {
  if (!hasFormat(value, 'tovan-workspace-directory') || !hasTexts(value, 'workspaceId')) return undefined
  // An earlier identity that lacks either id is dropped without making the marker invalid. If none
  // is left, the field is omitted.
  const former = toList(value.former).filter((each): each is FormerMarker => hasTexts(each, 'workspaceId', 'logicalWorkspaceId'))
  return {
    format: 'tovan-workspace-directory',
    version: 1,
    workspaceId: value.workspaceId,
    ...pickTexts(value, 'logicalWorkspaceId'),
    createdAt: timeOrNow(value.createdAt),
    ...(former.length > 0 && { former }),
  }
}

export function parseWorkspaceScopeMarker(value: unknown): WorkspaceScopeMarker | undefined {
  if (!hasFormat(value, 'tovan-workspace-scope') || !hasTexts(value, 'workspaceId')) return undefined
  const { workspaceId, kind } = value
  // Without a known kind the whole marker is refused, as no default is assumed.
  if (!isOneOf(['local_shared', 'personal'], kind)) return undefined
  return { format: 'tovan-workspace-scope', version: 1, workspaceId, kind, ...pickTexts(value, 'ownerId', 'accountDirectoryName') }
}

export function createScopeMarker({ workspace: { id, kind, ownerId }, relativeRoot }: WorkspaceScope): WorkspaceScopeMarker {
  const marker = { format: 'tovan-workspace-scope', version: 1, workspaceId: id } as const
  // Every kind but "personal" is written as "local_shared", without an owner.
  if (kind !== 'personal') return { ...marker, kind: 'local_shared' }
  // The account's folder name is written only together with an owner id.
  return { ...marker, kind, ...(ownerId && { ownerId, accountDirectoryName: relativeRoot }) }
}

/**
 * Undefined for a missing or unfit marker; any other failure to read rejects.
 */
export async function readWorkspaceMarker(rootPath: string): Promise<WorkspaceMarker | undefined> {
  return parseWorkspaceMarker(await readJson(join(rootPath, workspaceMarkerName)))
}

export async function readScopeMarker(scopeRoot: string): Promise<WorkspaceScopeMarker | undefined> {
  return parseWorkspaceScopeMarker(await readJson(join(scopeRoot, scopeMarkerName)))
}

/** A record of that format in its first version. */
export function hasFormat(value: unknown, format: string): value is JsonRecord {
  // The version must be the number 1; the text "1" doesn't pass.
  return isRecord(value) && value.format === format && value.version === 1
}

export function hasTexts<Key extends string>(value: unknown, ...keys: Key[]): value is JsonRecord & Record<Key, string> {
  // An empty text passes, since only the type is checked.
  return isRecord(value) && keys.every((key) => typeof value[key] === 'string')
}

/** Those of the fields that hold a text. */
export function pickTexts<Key extends string>(value: JsonRecord, ...keys: Key[]): Partial<Record<Key, string>> {
  const picked: Partial<Record<Key, string>> = {}
  for (const key of keys) {
    // Fields of another type are left out, not set to undefined, so spreading the result adds no
    // empty keys.
    const text = value[key]
    if (typeof text === 'string') picked[key] = text
  }
  return picked
}

export function timeOrNow(value: unknown): string {
  // Any text is kept as it is. Without one the present time is used, so two readings of the same
  // file can differ.
  return typeof value === 'string' ? value : new Date().toISOString()
}
