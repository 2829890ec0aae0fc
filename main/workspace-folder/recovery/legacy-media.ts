/*
 * Copies media from the old user-data folder into the workspace's media store and keeps a receipt
 * of it. A first pass looks for a valid copy of each medium and a second one copies those found
 * only in the old folder, both in turns that let other work in between. Failures are collected
 * rather than thrown at once, and a single one is enough to prevent the receipt. The reader
 * accepts a receipt only if its account, folders and counts fit.
 */
import { statfs } from 'node:fs/promises'
import { extname, isAbsolute, join, resolve } from 'node:path'
import { runWithConcurrency } from '#schema/run-with-concurrency'
import type { LocalStore } from '../../store'
import { blobFilePath } from '../../store/blobs/blob-files'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { atomicWriteJson, hasFormat, hasTexts, migrationReceiptRoot, readJson, sha256Hex, workspaceMediaRoot } from '../formats'
import { createTurnLimit } from '../mirror/indexed-files'
import { createPathCheck, ensureSafeWorkspaceDirectory, isInside, lstatOrNull, pathExists } from '../paths'
import { copyIntoMediaStore, groupFileLocations, holdsBlob, type MediaFile } from '../recycle-bin'

type InTurn = (work: () => Promise<void>) => Promise<void>

const FILES_AT_ONCE = 8
/** The gravest first. */
const FAILURE_REASONS = ['hash_mismatch', 'unreadable', 'missing'] as const
type FailureReason = (typeof FAILURE_REASONS)[number]

interface MigrationFailure {
  blobHash: string
  reason: FailureReason
}

export class LegacyMediaMigrationIncompleteError extends Error {
  override readonly name = 'LegacyMediaMigrationIncompleteError'
  readonly code = 'WORKSPACE_LEGACY_MEDIA_INCOMPLETE'
  readonly failures: readonly MigrationFailure[]

  constructor(failures: readonly MigrationFailure[]) {
    // Two missing files and one with the wrong content give "missing=2, unreadable=0,
    // hash_mismatch=1", with a total of 3.
    const counts = (['missing', 'unreadable', 'hash_mismatch'] as const).map(
      (reason) => `${reason}=${failures.filter((failure) => failure.reason === reason).length}`,
    )
    super(`Legacy media migration is incomplete: ${failures.length} referenced asset(s) could not be verified (${counts.join(', ')}).`)
    this.failures = failures
  }
}

export const assertSafeDescendant = createPathCheck({
  escaped: 'Media path escaped its storage root.',
  linked: (path) => `Media storage contains a symbolic link: ${path}`,
})

/**
 * Gives each medium of the account that lies in the user-data folder a verified copy in the workspace. The old files stay. It
 * may read a whole library, so others have their turns meanwhile.
 */
export async function migrateLegacyMediaToWorkspace(
  store: LocalStore,
  workspaceRoot: string,
  inTurn: InTurn = (work) => work(),
): Promise<void> {
  const legacyRoot = store.workspaces.getLegacyAssetStorageRoot()
  const mediaRoot = workspaceMediaRoot(workspaceRoot)
  await ensureSafeWorkspaceDirectory(workspaceRoot, mediaRoot)
  store.workspaces.setAssetStorageRoot(mediaRoot)
  const visible = new Set(store.blobs.listAccessibleAssetBlobHashes())
  const failures: MigrationFailure[] = []
  const sources: MediaFile[] = []
  let preservedLegacyFileCount = 0
  const isOld = (path: string) => isInside(legacyRoot, path)
  // A medium counts if the account can see it and at least one of its registered paths lies in the
  // old folder. One that also has a path in the workspace is included, and may need no copying.
  const blobHashes = [...groupFileLocations(store)].flatMap(([hash, paths]) => (visible.has(hash) && paths.some(isOld) ? hash : []))
  // A whole library isn't read for nothing, again and again, while there is no room for it.
  await requireFreeSpace(mediaRoot, listUncopied(store, workspaceRoot, blobHashes))
  await workInTurns(store, blobHashes, inTurn, async (blobHash, locations) => {
    const paths = locations.get(blobHash) ?? []
    const legacyPaths = paths.filter(isOld)
    for (const path of legacyPaths) if (await assertSafeDescendant(legacyRoot, path)) preservedLegacyFileCount++
    // Old paths are taken out in case the old folder lies inside the workspace, where they would
    // match both tests.
    const workspacePaths = paths.filter((path) => isInside(workspaceRoot, path) && !legacyPaths.includes(path))
    for (const path of workspacePaths) await assertSafeDescendant(workspaceRoot, path)
    // Workspace paths go first, so an intact copy there wins and is merely registered. Only when
    // the valid file is an old one does the medium join the sources to copy.
    const found = await findValidCopy(blobHash, [...workspacePaths, ...legacyPaths])
    if ('reason' in found) failures.push(found)
    else if (legacyPaths.includes(found.filePath)) sources.push(found)
    else store.blobs.registerAssetFilePath(blobHash, found.filePath)
  })

  // The earlier check was an estimate from registered paths. This one counts the files that were
  // verified and will be copied, including those whose workspace copy turned out to be bad.
  await requireFreeSpace(mediaRoot, sources)
  await workInTurns(store, sources, inTurn, async (source) => {
    // A missing or valid target goes on to the copying. One that can't be read or holds other
    // content is reported as a failure and not replaced here.
    const target = await inspectAssetFile(blobFilePath(mediaRoot, source.blobHash, extname(source.filePath).toLowerCase()), source.blobHash)
    if (target === 'unreadable' || target === 'hash_mismatch') failures.push({ blobHash: source.blobHash, reason: target })
    else store.blobs.registerAssetFilePath(source.blobHash, await copyIntoMediaStore(workspaceRoot, source))
  })
  // Thrown after every item has been tried, so the error names them all. Copies registered by then
  // stay registered, and the next run finds them among the workspace paths.
  if (failures.length > 0) throw new LegacyMediaMigrationIncompleteError(failures)

  const ownerKey = store.getAccessContext().userId ?? 'anonymous'
  // The two counts differ in unit: with ten media, seven of them already valid in the workspace,
  // migratedBlobCount is 3, while preservedLegacyFileCount counts old files, two for a medium that
  // lies there twice.
  const receipt = {
    format: 'tovan-local-media-migration',
    version: 1,
    verificationVersion: 2,
    ownerKey,
    legacyRoot,
    mediaRoot,
    migratedBlobCount: sources.length,
    removedLegacyFileCount: 0,
    preservedLegacyFileCount,
    preservedOrphanFileCount: 0,
    cleanupDeferred: true,
    completedAt: new Date().toISOString(),
  }
  await ensureSafeWorkspaceDirectory(workspaceRoot, migrationReceiptRoot(workspaceRoot))
  // The general name holds the receipt of whichever account finished last. The second one has a
  // name of its own for each account, and the reader prefers it.
  await atomicWriteJson(workspaceMigrationReceiptPath(workspaceRoot), receipt)
  await atomicWriteJson(workspaceMigrationReceiptPath(workspaceRoot, ownerKey), receipt)
}

/** Several at once, and in as many turns as it takes. What lies in the workspace may have moved since the last one. */
async function workInTurns<Item>(
  store: LocalStore,
  items: readonly Item[],
  inTurn: InTurn,
  work: (item: Item, locations: ReadonlyMap<string, string[]>) => Promise<void>,
): Promise<void> {
  // A copy, because the workers empty it and the caller still needs the length of its own list for
  // the receipt.
  const left = [...items]
  while (left.length > 0) {
    await inTurn(async () => {
      const [locations, isTurnOver] = [groupFileLocations(store), createTurnLimit()]
      // Eight workers draw from the same array. Taking an item is synchronous, so none is handled
      // twice. The time limit is looked at only between items: one that has begun is finished, and
      // the rest wait for the next turn.
      await runWithConcurrency(Array(FILES_AT_ONCE).fill(left), FILES_AT_ONCE, async () => {
        while (left.length > 0 && !isTurnOver()) await work(left.shift()!, locations)
      })
    })
  }
}

/** Null unless the receipt is that of this folder, this user-data folder and this account. It never fails. */
export async function readWorkspaceMigrationReceipt(
  workspaceRoot: string,
  legacyRoot: string,
  ownerKey: string,
): Promise<{ completedAt: string } | null> {
  try {
    const ownPath = workspaceMigrationReceiptPath(workspaceRoot, ownerKey)
    const path = (await pathExists(ownPath)) ? ownPath : workspaceMigrationReceiptPath(workspaceRoot)
    await assertSafeDescendant(workspaceRoot, path)
    await assertSafeDescendant(workspaceRoot, workspaceMediaRoot(workspaceRoot))
    const receipt = await readJson(path)
    if (!hasFormat(receipt, 'tovan-local-media-migration') || !hasTexts(receipt, 'legacyRoot', 'mediaRoot', 'completedAt')) return null
    // Relative paths are refused, since they would resolve against the working directory.
    // Resolving both sides makes a trailing slash or a ".." no difference.
    const names = (written: string, expected: string) => isAbsolute(written) && resolve(written) === resolve(expected)
    const counts = [receipt.migratedBlobCount, receipt.preservedLegacyFileCount, receipt.preservedOrphanFileCount]
    const isOurs =
      receipt.ownerKey === ownerKey && names(receipt.legacyRoot, legacyRoot) && names(receipt.mediaRoot, workspaceMediaRoot(workspaceRoot))
    // These are the values that the migration above writes. A receipt of another verification
    // version, or one that tells of removed files, isn't accepted.
    const keptFiles = receipt.verificationVersion === 2 && receipt.cleanupDeferred === true && receipt.removedLegacyFileCount === 0
    const isWhole =
      counts.every((count) => Number.isSafeInteger(count) && Number(count) >= 0) && !Number.isNaN(Date.parse(receipt.completedAt))
    return isOurs && keptFiles && isWhole ? receipt : null
  } catch {
    return null
  }
}

function workspaceMigrationReceiptPath(workspaceRoot: string, ownerKey?: string): string {
  // Hashing gives a name of fixed length without characters from the account's key that a file
  // system may refuse.
  const name = ownerKey === undefined ? 'local-media-v1.json' : `local-media-v1-${sha256Hex(ownerKey).slice(0, 24)}.json`
  return join(migrationReceiptRoot(workspaceRoot), name)
}

async function findValidCopy(blobHash: string, paths: readonly string[]): Promise<MediaFile | MigrationFailure> {
  const results: FailureReason[] = []
  for (const filePath of paths) {
    const result = await inspectAssetFile(filePath, blobHash)
    if (result === 'valid') return { blobHash, filePath }
    results.push(result)
  }
  // Reports one reason for all paths: missing and hash_mismatch together give hash_mismatch.
  // Without any path it is missing.
  return { blobHash, reason: FAILURE_REASONS.find((reason) => results.includes(reason)) ?? 'missing' }
}

export async function inspectAssetFile(filePath: string, blobHash: string): Promise<'valid' | FailureReason> {
  try {
    // A directory, or anything else that is no regular file, counts as missing too.
    if (!(await lstatOrNull(filePath))?.isFile()) return 'missing'
    return (await holdsBlob(filePath, blobHash)) ? 'valid' : 'hash_mismatch'
  } catch {
    return 'unreadable'
  }
}

function listUncopied(store: LocalStore, workspaceRoot: string, blobHashes: readonly string[]): MediaFile[] {
  const locations = groupFileLocations(store)
  return blobHashes.flatMap((blobHash) => {
    const paths = locations.get(blobHash) ?? []
    // A medium with any registered path in the workspace is taken as copied, without a look at the
    // file. For the others the first path is enough, as only one copy will be made.
    return paths.some((path) => isInside(workspaceRoot, path)) ? [] : paths.slice(0, 1).map((filePath) => ({ blobHash, filePath }))
  })
}

async function requireFreeSpace(mediaRoot: string, sources: readonly MediaFile[]): Promise<void> {
  let neededBytes = 0
  // A file that is gone adds nothing, so the sum can be zero, and then the drive isn't asked at
  // all.
  for (const { filePath } of sources) neededBytes += (await lstatOrNull(filePath))?.size ?? 0
  if (neededBytes === 0) return
  const { bavail, bsize } = await statfs(mediaRoot)
  // Free blocks times block size: 1,000 blocks of 4,096 bytes are 4,096,000 bytes, too few for
  // 5,000,000. An exact fit passes.
  if (bavail * bsize < neededBytes) {
    const message = 'The selected Workspace does not have enough free space for safe media migration.'
    throw workspaceFailure('WORKSPACE_STORAGE_FULL', message)
  }
}
