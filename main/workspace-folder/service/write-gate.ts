import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { workspaceMarkerName, workspaceMediaRoot } from '../formats'
import type { FolderContext } from './folder-context'

const WRITE_REQUIRED = 'WORKSPACE_WRITE_REQUIRED'

/** From now on the store takes content only while the folder does. */
export function installWriteGate(context: FolderContext): void {
  context.store.setWorkspaceWriteGuard(() => {
    if (!context.ownWork.permitsWrite()) assertWritable(context)
  })
  context.store.setWorkspaceMediaWriteGuard(() => {
    if (!context.ownWork.permitsWrite()) assertMediaWritable(context)
  })
}

/** Runs a change of the folder when it is its turn. What was accepted is finished, also when the service stops meanwhile. */
export async function mutateWorkspace<Result>(context: FolderContext, work: () => Promise<Result>): Promise<Result> {
  assertWritable(context)
  const rootPath = context.requireActiveRoot()
  const { userId } = context
  const validate = () => {
    noticeMissingRoot(context)
    if (!context.hasActiveFolder()) refuse(context)
  }
  return context.turns.run(async () => {
    if (context.state.rootPath !== rootPath || context.store.getAccessContext().userId !== userId) {
      throw workspaceFailure('WORKSPACE_CONTENT_CHANGED', 'Workspace changed before the operation could begin.')
    }
    validate()
    return context.ownWork.run(work, { mirrorsItself: true, validate })
  })
}

/** Lets the first pull of an account write before the folder takes other changes. Scans mirror what it writes. */
export function runInitialSynchronization<Result>(context: FolderContext, work: () => Promise<Result>): Promise<Result> {
  const { rootPath } = context.state
  const validate = () => {
    if (!rootPath || context.state.rootPath !== rootPath || !existsSync(rootPath) || !context.hasActiveFolder() || context.stopping) {
      throw new Error('Workspace became unavailable during account initialization.')
    }
  }
  return context.ownWork.run(work, { mirrorsItself: false, validate })
}

/** Waits for a folder that is being chosen or moved, and fails when another account or folder is active afterwards. */
export async function runContentPersistence<Result>(context: FolderContext, work: () => Promise<Result>): Promise<Result> {
  const { store } = context
  const [{ userId }, localWorkspaceId, { workspaceId }] = [store.getAccessContext(), store.getActiveLocalWorkspaceId(), context.state]
  await context.lifecycle.idle()
  if (store.getAccessContext().userId !== userId)
    throw workspaceFailure('WORKSPACE_ACCOUNT_CHANGED', 'The active account changed while content persistence was waiting.')
  if (store.getActiveLocalWorkspaceId() !== localWorkspaceId || (workspaceId !== null && context.state.workspaceId !== workspaceId)) {
    throw new Error('The active Workspace changed while content persistence was waiting.')
  }
  return work()
}

function assertWritable(context: FolderContext): void {
  if (context.relocation) throw new Error(WRITE_REQUIRED)
  noticeMissingRoot(context)
  if (!context.isWritable) refuse(context)
}

/** The media store only gains files, so what was paid for is kept also during a conflict or a first scan. */
function assertMediaWritable(context: FolderContext): void {
  if (context.relocation === 'running') throw new Error(WRITE_REQUIRED)
  noticeMissingRoot(context)
  const { rootPath, status } = context.state
  const mediaRoot = rootPath && workspaceMediaRoot(rootPath)
  const isMounted = mediaRoot && resolve(context.store.workspaces.getAssetStorageRoot()) === mediaRoot && provideMediaRoot(rootPath)
  if (!isMounted || !context.isSameAccount || status === 'unavailable' || context.stopping) refuse(context)
}

/** Somebody who tidied up may have deleted it, and what is being paid for must arrive all the same. */
function provideMediaRoot(rootPath: string): boolean {
  const mediaRoot = workspaceMediaRoot(rootPath)
  if (existsSync(mediaRoot)) return true
  // The folder around it is never made: it may have gone with its drive.
  if (!existsSync(join(rootPath, workspaceMarkerName))) return false
  try {
    for (const folder of [dirname(mediaRoot), mediaRoot]) if (!existsSync(folder)) mkdirSync(folder)
    return true
  } catch {
    return false
  }
}

function noticeMissingRoot(context: FolderContext): void {
  const { rootPath, status } = context.state
  if (!rootPath || status === 'unavailable') return
  // Where a drive was, an empty folder may be left. What went there would be out of reach once the drive is back.
  const signs = context.hasActiveFolder() ? [join(rootPath, workspaceMarkerName), workspaceMediaRoot(rootPath)] : [rootPath]
  if (signs.some((path) => existsSync(path))) return
  context.closeWatchers()
  context.updateState({ status: 'unavailable', initializing: false, message: null })
}

function refuse(context: FolderContext): never {
  for (const listener of context.writeRequiredListeners) listener()
  throw new Error(WRITE_REQUIRED)
}
