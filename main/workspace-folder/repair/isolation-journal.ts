import { dirname, join } from 'node:path'
import { isRecord, readString } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import type { LocalStore } from '../../store'
import type { WorkspaceScopeCache } from '../../store/folders/workspace-scope-cache'
import { localScopeDirectoryName, parseWorkspaceMarker, readJson, scopeMarkerName, sha256Hex, workspaceMarkerName } from '../formats'
import { assertSafeWorkspacePath, pathExists } from '../paths'
import type { RepairIdentity } from '../recovery'

/** All that an isolation will do, written before it does any of it. */
export interface ScopeIsolationJournal {
  root: string
  targetScope: string
  replacements: [string, string][]
  cache: WorkspaceScopeCache
  worlds: WorldBundle[]
  changes: { path: string; before: unknown; after: unknown }[]
  completed?: true
  excludedDirectories?: string[]
}

/** The ids that a folder had before it was isolated, and what became of them. */
export interface PreviousIdentity {
  rootWorkspaceId: string
  localWorkspaceId: string
  replacements: [string, string][]
}

export function isolationFilePath(store: LocalStore, root: string, targetScope: string, extension: '.json' | '.sqlite3'): string {
  const key = sha256Hex(`${root}\n${targetScope}`).slice(0, 24)
  return join(dirname(store.workspaces.getWorkspaceRecoveryDirectory()), 'scope-isolation', key + extension)
}

export function isJournalOf(value: unknown, root: string, targetScope: string): value is ScopeIsolationJournal {
  if (!isRecord(value) || value.root !== root || value.targetScope !== targetScope || !Array.isArray(value.changes)) return false
  const isPair = (pair: unknown) => Array.isArray(pair) && pair.length === 2 && pair.every((id) => typeof id === 'string' && id !== '')
  return Array.isArray(value.replacements) && value.replacements.every(isPair)
}

/** Gives each id that has none yet its new one. */
export function addIsolatedIds(ids: Map<string, string>, targetScope: string, oldIds: Iterable<unknown>): void {
  for (const id of oldIds) if (typeof id === 'string' && id !== '' && !ids.has(id)) ids.set(id, isolatedId(targetScope, id))
}

/** It follows from the scope, so that every computer finds the same, and keeps its prefix. */
export function isolatedId(targetScope: string, id: string): string {
  return `${id.includes('_') ? id.split('_')[0] : 'entity'}_${sha256Hex(`${targetScope}\n${id}`).slice(0, 32)}`
}

export function listBundleIds({ world, ...lists }: WorldBundle): string[] {
  return [world.id, ...Object.values(lists).flatMap((records) => records.map(({ id }) => id))]
}

/** Only a completed journal of this very folder proves that the former ids were its own. */
export async function silentRepairPreviousIdentity(store: LocalStore, repair: RepairIdentity): Promise<PreviousIdentity | undefined> {
  const { rootPath, rootWorkspaceId, localWorkspaceId } = repair
  const path = isolationFilePath(store, rootPath, localWorkspaceId, '.json')
  if (!(await pathExists(path))) return undefined
  await assertSafeWorkspacePath(dirname(path), path)
  const journal = await readJson(path)
  if (!isJournalOf(journal, rootPath, localWorkspaceId) || !journal.completed) {
    throw new Error('Workspace isolation evidence is invalid; original recovery material was retained.')
  }
  const changeOf = (name: string) => journal.changes.find((change) => change.path.replaceAll('\\', '/') === name)
  const [before, after] = [
    parseWorkspaceMarker(changeOf(workspaceMarkerName)?.before),
    parseWorkspaceMarker(changeOf(workspaceMarkerName)?.after),
  ]
  // Another computer had given the folder its ids already.
  if (!before || before.workspaceId === after?.workspaceId) return undefined
  const oldScope = before.logicalWorkspaceId ?? readString(changeOf(`${localScopeDirectoryName}/${scopeMarkerName}`)?.before, 'workspaceId')
  const ids = new Map(journal.replacements)
  const isMounted = after?.workspaceId === rootWorkspaceId && after.logicalWorkspaceId === localWorkspaceId
  const isMapped = ids.size === journal.replacements.length && ids.get(before.workspaceId) === rootWorkspaceId
  if (!oldScope || !isMounted || !isMapped || ids.get(oldScope) !== localWorkspaceId) {
    throw new Error('Workspace isolation evidence does not match the mounted directory.')
  }
  return { rootWorkspaceId: before.workspaceId, localWorkspaceId: oldScope, replacements: journal.replacements }
}
