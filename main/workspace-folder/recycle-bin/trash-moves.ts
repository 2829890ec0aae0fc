import { randomUUID } from 'node:crypto'
import { mkdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, extname, join, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { isWindowsSharingFailure } from '../../platform/shared-files'
import { atomicWriteJson, cleanEntityName, temporaryNameMark, trashCategories, trashDirectoryName, type WorkspaceScope } from '../formats'
import { manifestPath, assertSafeWorkspacePath, ensureSafeWorkspaceDirectory, errorCode, isInside, pathExists } from '../paths'
import { moveWithoutOverwrite, removeWhenEmpty } from '../paths/safe-move'
import { itemManifestName, nodeFileName, type TrashEntry, type TrashItemKind, type TrashItemManifest } from './trash-item-format'

export interface TrashRequest {
  rootPath: string
  scope: WorkspaceScope
  sourcePath: string
  kind: TrashItemKind
  entityId: string
  displayName?: string
  parentId?: string
  parentName?: string
  snapshot?: unknown
  payloadName?: string
}

interface PayloadSteps {
  /** Puts the payload at the path. */
  fill(payloadPath: string): Promise<unknown>
  /** Takes back whatever `fill` got done. */
  undo(payloadPath: string): Promise<unknown>
}

const RENAME_ATTEMPTS = 6
const RETRY_STEP_MS = 25
const RESTORE_ATTEMPTS = 100
const RESTORE_NAMES = 10_000

export function trashCategoryPath(scope: WorkspaceScope, kind: TrashItemKind): string {
  return join(scope.rootPath, trashDirectoryName, trashCategories[kind])
}

/** Moves a file or folder into a new item of the scope's recycle bin. After a failure it is where it was. */
export async function moveToTrash(request: TrashRequest): Promise<TrashEntry> {
  const sourcePath = resolve(request.sourcePath)
  if (!isInside(request.scope.rootPath, sourcePath)) throw new Error('Workspace trash source escaped the active root.')
  await assertSafeWorkspacePath(request.scope.rootPath, sourcePath)
  return createTrashItem(request, {
    fill: (payloadPath) => moveTrashPath(sourcePath, payloadPath),
    undo: async (payloadPath) => (await pathExists(payloadPath)) && moveWithoutOverwrite(payloadPath, sourcePath),
  })
}

/** The manifest is written first, so that what a killed program leaves in the staging folder can still become an item. */
export async function createTrashItem(request: TrashRequest, payload: PayloadSteps): Promise<TrashEntry> {
  const { scope, kind } = request
  const category = trashCategoryPath(scope, kind)
  await ensureSafeWorkspaceDirectory(scope.rootPath, category)
  const manifest = createManifest(request)
  const staging = join(category, temporaryNameMark + manifest.id)
  const itemPath = join(category, manifest.id)
  await mkdir(staging)
  try {
    await atomicWriteJson(join(staging, itemManifestName), manifest)
    await payload.fill(join(staging, manifest.payloadName))
    await moveTrashPath(staging, itemPath)
  } catch (error) {
    // What can't go back keeps its manifest, and the next full scan makes an item of it.
    await payload
      .undo(join(staging, manifest.payloadName))
      .then(() => cleanupTrashItemMetadata(staging))
      .catch((undoError: unknown) => console.warn('[TovanStudio][local-workspace] A failed deletion was not undone.', undoError))
    throw error
  }
  return { manifest, itemPath, payloadPath: join(itemPath, manifest.payloadName), scope }
}

/** For a target that only this program can know of. */
export async function moveTrashPath(source: string, target: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(source, target)
    } catch (error) {
      if (!isWindowsSharingFailure(error)) throw error
      const [hasSource, hasTarget] = [await pathExists(source), await pathExists(target)]
      if (!hasSource && hasTarget) return
      if (!hasSource || hasTarget) throw error
      if (attempt === RENAME_ATTEMPTS) return moveWithoutOverwrite(source, target)
      await delay(RETRY_STEP_MS * attempt)
    }
  }
}

/** Where the place is taken, the name ends with what `mark` has for the numbers from 1. */
export async function moveToRestoredTarget(
  source: string,
  requested: string,
  mark: (number: number) => string = restoredMark,
): Promise<string> {
  for (let attempt = 0; attempt < RESTORE_ATTEMPTS; attempt++) {
    const target = await restoredTargetPath(requested, mark)
    try {
      await moveWithoutOverwrite(source, target)
      return target
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error
    }
  }
  throw new Error('Restore destination keeps changing. Original files were retained; retry recovery.')
}

/** What tells a restored file from the one that took its name; nothing for number 0. */
function restoredMark(number: number): string {
  return ['', '（已恢复）'][number] ?? `（已恢复 ${number}）`
}

export async function cleanupRestoredTrashItem({ manifest, itemPath, payloadPath }: TrashEntry): Promise<void> {
  if (manifest.kind === 'node') await removeNodePayload(payloadPath)
  await cleanupTrashItemMetadata(itemPath)
}

/** A payload that still holds one of the node's files stays. */
export async function removeNodePayload(payloadPath: string): Promise<void> {
  await rm(join(payloadPath, nodeFileName), { force: true })
  await removeWhenEmpty(payloadPath)
}

/** A folder that still holds a payload stays, and is no longer listed. */
export async function cleanupTrashItemMetadata(folder: string): Promise<void> {
  await rm(join(folder, itemManifestName), { force: true })
  await removeWhenEmpty(folder)
}

async function restoredTargetPath(requested: string, mark: (number: number) => string): Promise<string> {
  // Behind the mark, a script or a storyboard would no longer be known by its ending.
  const extension = /\.(script\.json|storyboard\.xlsx)$/i.exec(requested)?.[0] ?? extname(requested)
  for (let number = 0; number <= RESTORE_NAMES; number++) {
    const path = join(dirname(requested), basename(requested, extension) + mark(number) + extension)
    if (!(await pathExists(path))) return path
  }
  throw new Error('Could not allocate a non-conflicting restore path.')
}

function createManifest({ rootPath, scope, sourcePath, kind, entityId, parentId, parentName, snapshot, ...names }: TrashRequest) {
  return {
    format: 'tovan-workspace-trash-item',
    version: 1,
    id: `trash_${randomUUID()}`,
    kind,
    entityId,
    displayName: names.displayName ?? cleanEntityName(sourcePath),
    scopeRelativeRoot: scope.relativeRoot,
    originalRelativePath: manifestPath(rootPath, sourcePath),
    payloadName: names.payloadName ?? basename(sourcePath),
    deletedAt: new Date().toISOString(),
    parentId,
    parentName,
    snapshot,
  } satisfies TrashItemManifest
}
