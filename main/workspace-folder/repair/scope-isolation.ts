import { mkdir } from 'node:fs/promises'
import { basename, dirname, resolve } from 'node:path'
import { isEqual } from '#schema/is-equal'
import { collectBlobHashesFromJsonValue, type IdMap, rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import type { LocalStore } from '../../store'
import { clearWorldReferences, mapWorkspaceScopeCache } from '../../store/folders/workspace-scope-cache'
import { atomicWriteJson, readJson, scopeMarkerName, workspaceMarkerName } from '../formats'
import { assertSafeWorkspacePath, isInside, pathExists } from '../paths'
import { isJournalOf, isolationFilePath, type ScopeIsolationJournal } from './isolation-journal'
import { listFileIds, planIsolation, readNamedWorkspace } from './isolation-planning'
import { listNestedIds } from './repair-content'

/**
 * Gives a folder whose content was stored under another folder's local workspace, such as a copy of that folder, ids of its
 * own. Media files are not touched. An isolation that was broken off goes on from its journal.
 */
export async function isolateLocalScope(store: LocalStore, root: string, sourceScope: string, targetScope: string): Promise<void> {
  const path = isolationFilePath(store, root, targetScope, '.json')
  let journal = await readJson(path)
  if (journal === undefined) {
    if (sourceScope === targetScope) return
    journal = await planIsolation(store, root, sourceScope, targetScope)
    await mkdir(dirname(path), { recursive: true })
    await store.workspaces.backupWorkspaceDatabase(isolationFilePath(store, root, targetScope, '.sqlite3'))
    await atomicWriteJson(path, journal)
  }
  if (!isJournalOf(journal, root, targetScope)) throw new Error('Invalid Workspace isolation recovery record.')
  if (journal.completed) return

  const { excludedDirectories, excludedIds } = findExclusions(journal, sourceScope)
  const ids = new Map(journal.replacements.filter((pair) => !pair.some((id) => excludedIds.has(id))))
  const changes = journal.changes.filter(
    (change) => !excludedDirectories.some((folder) => isInside(resolve(root, folder), resolve(root, change.path))),
  )
  store.workspaces.restoreIsolatedWorkspaceCache(
    targetScope,
    journal.worlds.filter(({ world }) => world.workspaceId === targetScope),
    mapWorkspaceScopeCache(journal.cache, (rows) =>
      clearWorldReferences(
        rows.filter((row) => !excludedIds.has(row.id) && !excludedIds.has(row.project_id)),
        (id) => excludedIds.has(id),
      ),
    ),
    [...collectBlobHashesFromJsonValue(changes.map(({ before }) => before))],
  )
  for (const change of changes) await rewriteFile(root, change, ids)
  store.workspaces.rewriteWorkspaceFolderSnapshots(root, (snapshot) => rewriteJsonValue(snapshot, ids))
  // Every start reads it, so only what proves the former ids is kept.
  const proof = journal.changes.filter((change) => [workspaceMarkerName, scopeMarkerName].includes(basename(change.path)))
  await atomicWriteJson(path, {
    root,
    targetScope,
    replacements: journal.replacements,
    changes: proof,
    completed: true,
    excludedDirectories,
  })
}

/** Journals of earlier versions also took in the folders of other workspaces. */
function findExclusions({ replacements, targetScope, changes }: ScopeIsolationJournal, givenSource: string) {
  const sourceScope = replacements.find(([, id]) => id === targetScope)?.[0] ?? givenSource
  const foreign = changes.filter(({ before }) => ![undefined, sourceScope, targetScope].includes(readNamedWorkspace(before)))
  const excludedIds = new Set(foreign.flatMap((change) => [...listFileIds(change), ...listNestedIds([change.before, change.after])]))
  for (const [oldId, newId] of replacements) if (excludedIds.has(oldId)) excludedIds.add(newId)
  return { excludedDirectories: [...new Set(foreign.map(({ path }) => dirname(path)))], excludedIds }
}

async function rewriteFile(root: string, { path, before, after }: ScopeIsolationJournal['changes'][number], ids: IdMap): Promise<void> {
  const filePath = resolve(root, path)
  if (!isInside(root, filePath)) throw new Error('Workspace recovery path escaped its root.')
  if (await pathExists(filePath)) await assertSafeWorkspacePath(root, filePath)
  const current = (await readJson(filePath)) ?? null
  // What somebody has changed or deleted meanwhile stays so.
  const wanted = path === workspaceMarkerName ? after : rewriteJsonValue(isEqual(current, after) ? before : current, ids)
  if (!isEqual(current, wanted)) await atomicWriteJson(filePath, wanted)
}
