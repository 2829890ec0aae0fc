/*
 * Turns a recycle-bin item id or a reveal target into a path on disk, and throws instead of
 * returning nothing. For a target, the accessible scopes are gathered first, then a lookup
 * proposes a path from the store's live entities and the folder manifests. That proposal counts
 * only once it lies inside one of those scopes, exists and passes the path check.
 */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { WorkspaceRevealTarget } from '#bridge/local-store/workspace-folder'
import { accessibleScopes, readProjectManifest, readWorldManifest, trashDirectoryName, type WorkspaceScope } from '../formats'
import { assertSafeWorkspacePath, isInside, pathExists } from '../paths'
import { findLiveEntity, type RecycleBinHost } from './recycle-bin-host'
import { resolveRecycleBinItems } from './trash-listing'

export async function findRecycleBinPayload(host: RecycleBinHost, itemId: string): Promise<string> {
  const entry = (await resolveRecycleBinItems(host)).find(({ manifest }) => manifest.id === itemId)
  if (!entry) throw new Error('Recycle-bin item was not found.')
  return entry.payloadPath
}

/** The folder need not be ready: users open it to see what is wrong with it. */
export async function requireOpenableRoot(getRootPath: () => string | null): Promise<string> {
  const rootPath = getRootPath()
  if (!rootPath) throw new Error('[WORKSPACE_FOLDER_UNAVAILABLE] No workspace folder is chosen.')
  await assertSafeWorkspacePath(rootPath, rootPath)
  if (!(await stat(rootPath)).isDirectory()) throw new Error('Workspace path is not a directory.')
  // The checks above await the disk, and another folder may be chosen meanwhile. Comparing again
  // keeps the former folder from being returned.
  if (getRootPath() !== rootPath) throw new Error('Workspace folder changed while opening it.')
  return rootPath
}

export async function findWorkspacePath(host: RecycleBinHost, target: WorkspaceRevealTarget): Promise<string> {
  const scopes = accessibleScopes(host.store, host.requireActiveRoot())
  const path = await locate(host, scopes, target)
  const scope = path && scopes.find(({ rootPath }) => isInside(rootPath, path))
  if (!path || !scope || !(await pathExists(path))) throw new Error('Workspace path was not found.')
  await assertSafeWorkspacePath(scope.rootPath, path)
  return path
}

/**
 * The result is only a candidate, which the caller still has to check. It is undefined when the
 * entity is not live or its workspace is not among the scopes.
 */
async function locate(host: RecycleBinHost, scopes: readonly WorkspaceScope[], target: WorkspaceRevealTarget): Promise<string | undefined> {
  const { kind, entityId = '', parentId = '' } = target
  const findDirectory = async (entityKind: 'project' | 'world', id: string) => {
    const workspaceId = findLiveEntity(host.store, entityKind, id)?.workspaceId
    const scope = scopes.find(({ workspace }) => workspace.id === workspaceId)
    return scope && host.findEntityDirectory(scope, entityKind, id)
  }
  if (kind === 'project' || kind === 'world') return findDirectory(kind, entityId)
  if (kind === 'node' || kind === 'asset') {
    // The manifest that lists a node belongs to its project and that of an asset to its world, so
    // parentId names a different kind of entity in each case.
    const directory = await findDirectory(kind === 'node' ? 'project' : 'world', parentId)
    if (!directory) return undefined
    const file =
      kind === 'node'
        ? (await readProjectManifest(directory))?.assets.find(({ windowId }) => windowId === entityId)
        : (await readWorldManifest(directory))?.assets.find((asset) => asset.entityId === entityId)
    // Without a listed file, the empty string makes join return the directory itself, so a node
    // that has no file leads to its project's folder.
    return join(directory, file?.relativePath ?? '')
  }
  if (kind !== 'trash') return scopes[0]?.rootPath
  // Without target.scope the first scope matches. Otherwise both sides are booleans: 'personal'
  // finds the personal workspace, and another value finds the first that is not personal.
  const scope = scopes.find(({ workspace }) => !target.scope || (workspace.kind === 'personal') === (target.scope === 'personal'))
  return scope && join(scope.rootPath, trashDirectoryName)
}
