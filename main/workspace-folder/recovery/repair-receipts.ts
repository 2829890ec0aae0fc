import { join } from 'node:path'
import type { LocalStore } from '../../store'
import { atomicWriteJson, migrationReceiptRoot, readJson, sha256Hex } from '../formats'
import { assertSafeWorkspacePath, ensureSafeWorkspaceDirectory, pathExists } from '../paths'

/** Whose one-time repair of which folder. Receipts lie in the folder and in the store, and neither counts without the other. */
export interface RepairIdentity {
  rootPath: string
  rootWorkspaceId: string
  localWorkspaceId: string
  ownerId: string | null
}

export function identityText({ rootWorkspaceId, localWorkspaceId }: RepairIdentity): string {
  return `${rootWorkspaceId}:${localWorkspaceId}`
}

export function repairReceiptKey(repair: RepairIdentity): string {
  return sha256Hex(`${identityText(repair)}:${repair.ownerId ?? 'anonymous'}`)
}

export function ownerReceiptPath(repair: RepairIdentity): string {
  return join(migrationReceiptRoot(repair.rootPath), `silent-repair-v1-${repairReceiptKey(repair)}.json`)
}

export function sharedReceiptPath(repair: RepairIdentity): string {
  return join(migrationReceiptRoot(repair.rootPath), `silent-repair-shared-v1-${sha256Hex(identityText(repair))}.json`)
}

export async function readReceipt(rootPath: string, path: string): Promise<unknown> {
  if (!(await pathExists(path))) return undefined
  await assertSafeWorkspacePath(rootPath, path)
  return readJson(path)
}

/** With what is still to do, the receipt is a pending one. */
export async function writeOwnerReceipt(repair: RepairIdentity, pending?: object): Promise<void> {
  await ensureSafeWorkspaceDirectory(repair.rootPath, migrationReceiptRoot(repair.rootPath))
  await atomicWriteJson(ownerReceiptPath(repair), {
    version: 1,
    identity: identityText(repair),
    ownerId: repair.ownerId,
    complete: !pending,
    ...pending,
  })
}

/** Later accounts repair only what is their own. */
export async function completeSharedSilentRepair(store: LocalStore, repair: RepairIdentity, guard: () => Promise<void>): Promise<void> {
  await guard()
  await ensureSafeWorkspaceDirectory(repair.rootPath, migrationReceiptRoot(repair.rootPath))
  await atomicWriteJson(sharedReceiptPath(repair), { version: 1, identity: identityText(repair), complete: true })
  await guard()
  store.silentRepair.completeSharedSilentWorkspaceRepair(identityText(repair))
}

export function isActiveIdentity(store: LocalStore, { ownerId, rootPath, localWorkspaceId }: RepairIdentity): boolean {
  const isSameFolder = store.workspaces.getLocalWorkspaceFolderPath() === rootPath && store.getActiveLocalWorkspaceId() === localWorkspaceId
  return isSameFolder && store.getAccessContext().userId === ownerId
}
