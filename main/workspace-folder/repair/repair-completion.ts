/*
 * Decides whether the silent repair of a folder is finished, for the folder as a whole and for one
 * account. Proof has two halves, a receipt file in the folder and an entry in the local store, and
 * neither counts alone. The boundary check goes through the accounts' receipts, under the current
 * identity and the one before an isolation, and may find an unfinished repair to go on with. An
 * account that can rely on work done elsewhere gets both halves without a repair of its own.
 */
import { join } from 'node:path'
import { isRecord, toRecord } from '#schema/record-reading'
import type { LocalStore } from '../../store'
import type { WorkspaceSilentRepairPlan } from '../../store/repair/silent-repair-application'
import { migrationReceiptRoot, readOptionalDirectoryEntries } from '../formats'
import {
  completeSharedSilentRepair,
  identityText,
  ownerReceiptPath,
  readReceipt,
  type RepairIdentity,
  repairReceiptKey,
  sharedReceiptPath,
  writeOwnerReceipt,
} from '../recovery'
import type { MediaFile } from '../recycle-bin'
import type { PreviousIdentity } from './isolation-journal'

/** A repair that has begun goes on with exactly this. */
export interface PendingRepair {
  plan: WorkspaceSilentRepairPlan
  sourceKeys: string[]
  media: MediaFile[]
}

/**
 * The folder can be complete without this account being so, but a complete account implies a
 * complete folder.
 */
interface RepairCompletion {
  sharedComplete: boolean
  ownerComplete: boolean
  /** Of the same account, from before an isolation. */
  pendingPredecessor?: PendingRepair
}

/** Whether a start may show the library before the folder is mounted. It never fails. */
export async function hasFinishedSilentRepair(store: LocalStore, repair: RepairIdentity): Promise<boolean> {
  // A receipt that can't be read counts as none, so the answer is "not finished" and not an error.
  const receipt = await readReceipt(repair.rootPath, ownerReceiptPath(repair)).catch(() => undefined)
  return (
    isReceiptOf(receipt, repair) &&
    toRecord(receipt).complete === true &&
    store.silentRepair.isRepairCompleted(repairReceiptKey(repair), repair)
  )
}

/**
 * The owner is compared strictly: a receipt with a null owner fits only a repair whose owner is
 * null too.
 */
export function isReceiptOf(receipt: unknown, repair: RepairIdentity): boolean {
  return isRecord(receipt) && receipt.version === 1 && receipt.identity === identityText(repair) && receipt.ownerId === repair.ownerId
}

/**
 * Answers undefined for a finished repair and for a receipt without the needed lists, so a caller
 * can't tell the two apart.
 */
export function readPendingRepair(receipt: unknown): PendingRepair | undefined {
  const { complete, plan, sourceKeys, media } = toRecord(receipt)
  const { projects, worlds, mediaVersions } = toRecord(plan)
  // These five lists must be there. The two that are filled in below may be absent.
  if (complete === true || ![projects, worlds, mediaVersions, sourceKeys, media].every(Array.isArray)) return undefined
  // The defaults stand before the spread, so lists that the receipt does have replace them.
  return { plan: { productionCaches: [], worldDrafts: [], ...toRecord(plan) }, sourceKeys, media } as unknown as PendingRepair
}

/** Whose repair of the folder is complete. A receipt in the folder only counts with its twin in the store: it may be a copy. */
export async function silentRepairCompletionBoundary(
  store: LocalStore,
  repair: RepairIdentity,
  previous: PreviousIdentity | undefined,
  guard: () => Promise<void>,
): Promise<RepairCompletion> {
  const { rootPath } = repair
  const shared = toRecord(await readReceipt(rootPath, sharedReceiptPath(repair)))
  // The short way: the folder's shared receipt and the store agree that the repair is done.
  const isSealed =
    shared.version === 1 &&
    shared.identity === identityText(repair) &&
    shared.complete === true &&
    store.silentRepair.isSharedRepairCompleted(identityText(repair))
  const completion: RepairCompletion = { sharedComplete: isSealed, ownerComplete: false }
  const folder = migrationReceiptRoot(rootPath)
  for (const { name } of await readOptionalDirectoryEntries(folder)) {
    // A file with another name becomes an empty record, whose missing owner lets the next check
    // skip it unread.
    const receipt = /^silent-repair-v1-[0-9a-f]{64}\.json$/.test(name) ? toRecord(await readReceipt(rootPath, join(folder, name))) : {}
    const { ownerId } = receipt
    // Null is a valid owner; a missing one isn't.
    if (ownerId !== null && typeof ownerId !== 'string') continue
    // Both identities take the receipt's own owner, so that other accounts' receipts can prove the
    // folder complete.
    const [current, former] = [{ ...repair, ownerId }, previous && { ...repair, ...previous, ownerId }]
    // A receipt must also lie under the very name that its identity yields. One that was renamed
    // is ignored.
    const identity = [current, former].find(
      (known) => known && isReceiptOf(receipt, known) && ownerReceiptPath(known) === join(folder, name),
    )
    if (!identity || !store.silentRepair.isRepairCompleted(repairReceiptKey(identity), identity)) continue
    // Any account's finished repair completes the folder, but only this account's own completes
    // the account. An unfinished one matters only if it is this account's and from the former
    // identity.
    if (receipt.complete === true) {
      completion.sharedComplete = true
      completion.ownerComplete ||= ownerId === repair.ownerId
    } else if (identity === former && ownerId === repair.ownerId) completion.pendingPredecessor = readPendingRepair(receipt)
  }
  // Accounts' receipts proved what the shared one didn't, so the shared completion is made up for
  // now.
  if (completion.sharedComplete && !isSealed) await completeSharedSilentRepair(store, repair, guard)
  return completion
}

/** For an account whose repair was completed under another identity or in another folder. Without receipts every start would wait. */
export async function inheritCompletion(store: LocalStore, repair: RepairIdentity, guard: () => Promise<void>): Promise<void> {
  // Makes repeated calls harmless: once both halves exist, nothing is written.
  if (await hasFinishedSilentRepair(store, repair)) return
  // The store entry precedes the folder's receipt, because a receipt only counts once the store
  // knows of it.
  await guard()
  store.silentRepair.applySilentWorkspaceRepair({
    receiptKey: repairReceiptKey(repair),
    receipt: { inheritedCompletion: true },
    expected: repair,
  })
  await writeOwnerReceipt(repair)
}
