import { createHash } from 'node:crypto'
import { realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path'
import { sameWorkspaceDirectory } from './folder-bindings'
import type { StoreCore } from '../store-core'

/** Whose repair of which folder a receipt stands for. */
export interface RepairContext {
  ownerId: string | null
  rootPath: string | null
  localWorkspaceId: string | null
}

export function silentWorkspaceRepairSettingKey(receiptKey: string, context: RepairContext): string {
  return repairPrefix(context) + receiptKey
}

function repairPrefix({ ownerId, rootPath, localWorkspaceId }: RepairContext): string {
  const identity = createHash('sha256')
    .update(JSON.stringify([ownerId, rootPath, localWorkspaceId]))
    .digest('hex')
  return `local_workspace.silent_repair.v1:${identity}:`
}

/** Runs inside a write: everything that is bound to the source folder moves to the target, and nothing else. */
export function moveWorkspaceBindings(core: StoreCore, sourceRoot: string, targetRoot: string): void {
  const { folderBindings } = core
  const isSource = (path: unknown): path is string => typeof path === 'string' && sameWorkspaceDirectory(path, sourceRoot)
  const owners = new Set([null, core.getAccessContext().userId, ...folderBindings.listFolderPaths().map(({ userId }) => userId)])

  const roots = Object.entries(folderBindings.getScopeRoots())
  const moving = roots.filter(([, root]) => isSource(root))
  folderBindings.setScopeRoots(Object.fromEntries(roots.map(([id, root]) => [id, isSource(root) ? targetRoot : root])))

  /** The texts under which the source folder is known. */
  const aliases = new Set([
    sourceRoot,
    ...realPathOf(sourceRoot),
    ...moving.map(([, root]) => root),
    ...folderBindings.moveFolderPaths(isSource, targetRoot),
    ...moveFolderSnapshots(core, isSource, targetRoot),
  ])
  for (const [localWorkspaceId] of moving) {
    for (const ownerId of owners) {
      const target = repairPrefix({ ownerId, rootPath: targetRoot, localWorkspaceId })
      for (const rootPath of aliases) copySettings(core, repairPrefix({ ownerId, rootPath, localWorkspaceId }), target)
    }
  }
  moveAssetFiles(core, [...aliases], targetRoot)
}

/** The folder itself may be gone from there already. */
function realPathOf(folderPath: string): string[] {
  try {
    return [join(realpathSync.native(dirname(folderPath)), basename(folderPath))]
  } catch {
    return []
  }
}

function moveFolderSnapshots(core: StoreCore, isSource: (path: unknown) => path is string, targetRoot: string): string[] {
  const moved: string[] = []
  core.folderSnapshots.rewrite((snapshot) => {
    if (!isSource(snapshot.rootPath)) return undefined
    moved.push(snapshot.rootPath)
    return { ...snapshot, rootPath: targetRoot }
  })
  return moved
}

function copySettings(core: StoreCore, fromPrefix: string, toPrefix: string): void {
  for (const { key, value } of core.repositories.settings.readByPrefix(fromPrefix)) {
    core.repositories.settings.setJson(toPrefix + key.slice(fromPrefix.length), value)
  }
}

function moveAssetFiles({ db }: StoreCore, sourceRoots: readonly string[], targetRoot: string): void {
  const files = db
    .prepare<[], { id: string; blobHash: string; filePath: string }>(
      'SELECT id, blob_hash AS blobHash, file_path AS filePath FROM asset_files',
    )
    .all()
  const dropOther = db.prepare('DELETE FROM asset_files WHERE blob_hash = @blobHash AND file_path = @movedPath AND id <> @id')
  const move = db.prepare('UPDATE asset_files SET file_path = @movedPath, last_checked_at = @now, updated_at = @now WHERE id = @id')
  const now = new Date().toISOString()
  for (const { id, blobHash, filePath } of files) {
    const inside = sourceRoots.map((root) => relative(root, filePath)).find(isInside)
    if (inside === undefined) continue
    const movedPath = join(targetRoot, inside)
    dropOther.run({ id, blobHash, movedPath })
    move.run({ id, movedPath, now })
  }
}

function isInside(path: string): boolean {
  return path !== '' && path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path)
}
