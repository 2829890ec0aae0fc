/*
 * Brings a workspace folder into its expected layout: a marker in the root, a marked folder with
 * trash folders for each accessible scope, and the roots for conflicts and media. The full pass
 * renames personal folders, checks the scopes, writes markers and folders, and then moves what
 * older layouts left elsewhere. The narrow pass repeats the check and the creation for one scope.
 * Both rely on the same ownership check, which stops them by throwing before they create anything.
 */
import { join } from 'node:path'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import type { LocalStore } from '../../store'
import {
  accessibleScopes,
  atomicWriteJson,
  conflictRecoveryRoot,
  createScopeMarker,
  isIgnoredName,
  readOptionalDirectoryEntries,
  readScopeMarker,
  readWorkspaceMarker,
  scopeMarkerName,
  trashCategories,
  trashDirectoryName,
  type WorkspaceMarker,
  workspaceMarkerName,
  workspaceMediaRoot,
  type WorkspaceScope,
  type WorkspaceSnapshot,
} from '../formats'
import { assertSafeWorkspacePath, ensureSafeWorkspaceDirectory, lstatOrNull } from '../paths'
import { listScopeEntities, readEntityManifest } from '../scanning/capture'
import { holdsEntitiesOf, isMarkerOf } from '../scanning/conflict-review'
import { WorkspaceMountError } from './root-validation'
import { migrateFlatWorkspaceDirectories, migrateLegacyTrashLayout, migratePersonalScopeDirectories } from './layout-migrations'

/** Answers the marker in force. Every scope is checked first, so that nothing is left in a folder that is refused. */
export async function ensureWorkspaceStructure(
  store: LocalStore,
  rootPath: string,
  preferredId: string,
  baseline: WorkspaceSnapshot | undefined,
): Promise<WorkspaceMarker> {
  // Has to run before the check: a personal folder still under its former name would make a known
  // scope look lost.
  await migratePersonalScopeDirectories(store, rootPath)
  const scopes = accessibleScopes(store, rootPath)
  for (const scope of scopes) {
    await assertScopeIsOurs(rootPath, scope, {
      hasBaseline: baseline !== undefined,
      isKnown: baseline !== undefined && holdsEntitiesOf(baseline, scope),
    })
  }
  const found = await readWorkspaceMarker(rootPath)
  const logicalWorkspaceId = store.getActiveLocalWorkspaceId() ?? LOCAL_SHARED_WORKSPACE_ID
  const fresh = { format: 'tovan-workspace-directory', version: 1, workspaceId: preferredId, createdAt: new Date().toISOString() } as const
  // A marker that was found keeps its id and creation date, and preferredId counts only without
  // one. The logical id follows the store either way.
  const marker = { ...(found ?? fresh), logicalWorkspaceId }
  // With no marker the left side is undefined and differs from any id, so this one test also
  // covers the first write.
  if (found?.logicalWorkspaceId !== logicalWorkspaceId) await atomicWriteJson(join(rootPath, workspaceMarkerName), marker)
  await Promise.all(scopes.map((scope) => createScopeStructure(rootPath, scope)))
  // Both migrations move things into scope folders and their bins, which the step above has made.
  await migrateLegacyTrashLayout(rootPath, scopes)
  await migrateFlatWorkspaceDirectories(rootPath, scopes)
  for (const folder of [conflictRecoveryRoot(rootPath), workspaceMediaRoot(rootPath)]) await ensureSafeWorkspaceDirectory(rootPath, folder)
  return marker
}

/** For a mounted folder: makes again what somebody has deleted. */
export async function ensureScopeStructure(rootPath: string, scope: WorkspaceScope, { isKnown }: { isKnown: boolean }): Promise<void> {
  await assertScopeIsOurs(rootPath, scope, { hasBaseline: true, isKnown })
  await createScopeStructure(rootPath, scope)
}

export function listTrashCategories(scope: WorkspaceScope): string[] {
  return Object.values(trashCategories).map((name) => join(scope.rootPath, trashDirectoryName, name))
}

async function assertScopeIsOurs(
  rootPath: string,
  scope: WorkspaceScope,
  { hasBaseline, isKnown }: { hasBaseline: boolean; isKnown: boolean },
) {
  const refuse = (reason: string) => new Error(`Workspace scope ${scope.rootPath} ${reason}`)
  const found = await lstatOrNull(scope.rootPath)
  // Whatever has taken it away, that is no deletion of all that was in it.
  const isLost = isKnown && (found ? found.isDirectory() && (await readOptionalDirectoryEntries(scope.rootPath)).length === 0 : true)
  // A known scope is lost when its folder is absent or empty. An unknown one may be absent and is
  // then created. A file in its place is no loss, and is refused below.
  if (isLost) throw new WorkspaceMountError('SCOPE_DIRECTORY_MISSING')
  if (!found) return
  await assertSafeWorkspacePath(rootPath, scope.rootPath)
  if (!found.isDirectory()) throw refuse('is not a folder.')
  const marker = await readScopeMarker(scope.rootPath)
  if (marker && !isMarkerOf(marker, scope))
    throw refuse(isKnown ? 'is unavailable or has changed ownership.' : 'belongs to a different account.')
  // Its own marker is proof enough. Without one, a folder that holds nothing but ignored names
  // counts as empty and may be taken over.
  if (marker || (await readOptionalDirectoryEntries(scope.rootPath)).every(({ name }) => isIgnoredName(name))) return
  if (!hasBaseline) throw refuse('is not managed by TovanStudio.')
  // An unmarked folder with content is accepted only if each entity found in it names this
  // workspace. A manifest that gives no id refuses the folder too.
  for (const { directory, kind } of await listScopeEntities(scope)) {
    if ((await readEntityManifest(directory, kind))?.workspaceId !== scope.workspace.id)
      throw refuse('has unverified content; files were retained.')
  }
}

/** The marker comes first: without it, a folder that holds anything is refused. */
async function createScopeStructure(rootPath: string, scope: WorkspaceScope): Promise<void> {
  await ensureSafeWorkspaceDirectory(rootPath, scope.rootPath)
  await atomicWriteJson(join(scope.rootPath, scopeMarkerName), createScopeMarker(scope))
  await Promise.all(listTrashCategories(scope).map((folder) => ensureSafeWorkspaceDirectory(scope.rootPath, folder)))
}
