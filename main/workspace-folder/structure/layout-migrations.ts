/*
 * Moves folders from older layouts to the present one: personal scopes under a former name, a
 * recycle bin in the root, and entities in the root or in folders by kind. Each migration does
 * nothing where it finds no old folder, so it can be run again at any time. An error ends the run
 * and leaves the entries not yet reached where they are. The two that are given the store also
 * tell it where registered files have gone.
 */
import { randomUUID } from 'node:crypto'
import { readdir, rename, rmdir } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import type { LocalStore } from '../../store'
import {
  accessibleScopes,
  atomicWriteJson,
  cleanEntityName,
  conflictRecoveryRoot,
  entityDirectoryKind,
  type EntityKind,
  internalDirectoryName,
  listEntityDirectories,
  readScopeMarker,
  trashCategories,
  trashDirectoryName,
  type WorkspaceScope,
  workspaceScopeRelativeRoot,
} from '../formats'
import {
  assertSafeWorkspacePath,
  ensureSafeWorkspaceDirectory,
  firstFreePath,
  listEntries,
  lstatOrNull,
  numberedName,
  pathExists,
  safeSegment,
  uniquePath,
} from '../paths'
import { moveWithoutOverwrite, removeWhenEmpty } from '../paths/safe-move'
import { relocateRegisteredFiles } from '../recycle-bin'
import { readEntityManifest } from '../scanning/capture'

/**
 * The extension carries the kind, so the number goes in front of it and leaves it as it is.
 */
export function uniqueDirectory(parent: string, name: string, kind: EntityKind): Promise<string> {
  const base = safeSegment(name, kind === 'project' ? 'Project' : 'World')
  return firstFreePath((number) => join(parent, `${numberedName(base, number)}.${kind}`), `Could not allocate a unique .${kind} directory.`)
}

/** The personal folders that have another name now that their account has a directory name. */
export function listRenamedScopes(store: LocalStore, rootPath: string): { scope: WorkspaceScope; formerName: string }[] {
  // Passing null gives the name that a scope has without a directory name for its account. Where
  // both names are equal there is nothing to rename.
  return accessibleScopes(store, rootPath)
    .map((scope) => ({ scope, formerName: workspaceScopeRelativeRoot(scope.workspace, null) }))
    .filter(({ scope, formerName }) => formerName !== scope.relativeRoot)
}

/** Answers whether a folder was moved. */
export async function migratePersonalScopeDirectories(store: LocalStore, rootPath: string): Promise<boolean> {
  let hasMoved = false
  for (const { scope, formerName } of listRenamedScopes(store, rootPath)) {
    const source = join(rootPath, formerName)
    if (!(await isFolder(source))) continue
    const marker = await readScopeMarker(source)
    // The name alone doesn't prove whose folder it is. A missing marker stops the migration just
    // as a foreign one does.
    if (marker?.workspaceId !== scope.workspace.id || marker.kind !== 'personal') {
      throw new Error(`Cannot identify legacy account Workspace directory ${source} safely.`)
    }
    // Two folders for one account are not merged. Scopes earlier in the list stay moved when this
    // throws.
    if (await pathExists(scope.rootPath))
      throw new Error(`Cannot rename account Workspace directory because ${scope.rootPath} already exists.`)
    await moveWithoutOverwrite(source, scope.rootPath)
    // Comes after the move, so that a failed move leaves the store with paths that still hold.
    relocateRegisteredFiles(store, source, scope.rootPath)
    hasMoved = true
  }
  return hasMoved
}

/** Earlier versions kept one recycle bin for the whole folder. What belongs to other accounts stays in it. */
export async function migrateLegacyTrashLayout(rootPath: string, scopes: readonly WorkspaceScope[]): Promise<void> {
  const legacy = join(rootPath, trashDirectoryName)
  if (!(await isFolder(legacy))) return
  // Goes out before the scopes are handled, so that it doesn't keep the old bin from becoming
  // empty.
  if (await isFolder(join(legacy, 'conflicts'))) {
    await ensureSafeWorkspaceDirectory(rootPath, conflictRecoveryRoot(rootPath))
    await rename(join(legacy, 'conflicts'), await uniquePath(conflictRecoveryRoot(rootPath), 'legacy-workspace-conflicts', ''))
  }
  for (const scope of scopes) {
    // For the scope "local", what lies in the root's bin under "local" goes to the bin inside the
    // folder "local".
    const [source, bin] = [join(legacy, scope.relativeRoot), join(scope.rootPath, trashDirectoryName)]
    if (!(await isFolder(source))) continue
    for (const entry of await listEntries(source)) {
      const [path, target] = [join(source, entry.name), join(bin, entry.name)]
      await assertSafeWorkspacePath(rootPath, path)
      // A file, or a folder that the bin lacks, moves whole. A folder that is there already gets
      // the children one by one, since it may hold things of its own.
      if (!entry.isDirectory() || !(await pathExists(target))) {
        await moveInto(bin, path)
        continue
      }
      await ensureSafeWorkspaceDirectory(rootPath, target)
      for (const child of await readdir(path)) await moveInto(target, join(path, child))
      // Fails on a folder that isn't empty, so something that came in during the loop is kept.
      await rmdir(path)
    }
    await rmdir(source)
  }
  await removeWhenEmpty(legacy)
}

/** Earlier versions kept projects and worlds in the root itself. */
export async function migrateFlatWorkspaceDirectories(rootPath: string, scopes: readonly WorkspaceScope[]): Promise<void> {
  for (const entry of await listEntries(rootPath)) {
    const kind = entityDirectoryKind(entry.name)
    if (!kind || !entry.isDirectory()) continue
    const source = join(rootPath, entry.name)
    // An entity without a readable owner counts as the shared local workspace's. One whose owner
    // has no scope here stays in the root.
    const owner = (await readEntityManifest(source, kind))?.workspaceId ?? LOCAL_SHARED_WORKSPACE_ID
    const scope = scopes.find(({ workspace }) => workspace.id === owner)
    if (scope) await moveWithoutOverwrite(source, await uniqueDirectory(scope.rootPath, cleanEntityName(source), kind))
  }
}

/** Later ones kept them in the folders "projects" and "worlds" of their scope. */
export async function migrateEntityDirectoryLayout(store: LocalStore, rootPath: string, scope: WorkspaceScope): Promise<void> {
  const workspaceId = scope.workspace.id
  for (const kind of ['project', 'world'] as const) {
    const collection = join(scope.rootPath, trashCategories[kind])
    if (!(await isFolder(collection))) continue
    for (const source of await listEntityDirectories(scope.rootPath, kind)) {
      // The listing covers the whole scope, so entities outside the old folder are passed over.
      // Without an owner in its manifest, an entity counts as this scope's own.
      if (dirname(source) !== collection || ((await readEntityManifest(source, kind))?.workspaceId ?? workspaceId) !== workspaceId) continue
      const target = await uniqueDirectory(scope.rootPath, cleanEntityName(source), kind)
      const receiptPath = join(rootPath, internalDirectoryName, 'layout-migrations', `${randomUUID()}.json`)
      const receipt = { source, target, workspaceId, createdAt: new Date().toISOString() }
      await ensureSafeWorkspaceDirectory(rootPath, dirname(receiptPath))
      // Written before the move and completed after it. A receipt without completedAt therefore
      // names the source and target of a move that didn't get to its end.
      await atomicWriteJson(receiptPath, receipt)
      await moveWithoutOverwrite(source, target)
      relocateRegisteredFiles(store, source, target)
      await atomicWriteJson(receiptPath, { ...receipt, completedAt: new Date().toISOString() })
    }
    await removeWhenEmpty(collection)
  }
}

async function moveInto(folder: string, path: string): Promise<void> {
  // Keeps the name where it is free, and otherwise asks for a unique one with the same extension.
  const same = join(folder, basename(path))
  await moveWithoutOverwrite(path, (await pathExists(same)) ? await uniquePath(folder, cleanEntityName(path), extname(path)) : same)
}

/** A link to a folder is none. */
async function isFolder(path: string): Promise<boolean> {
  return (await lstatOrNull(path))?.isDirectory() === true
}
