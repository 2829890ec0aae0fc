import { dirname, extname } from 'node:path'
import { isBlobHash } from '#schema/blob-hash'
import type { LocalStore } from '../../store'
import { blobFilePath, readChunks, storeBlobFile } from '../../store/blobs/blob-files'
import { workspaceMediaRoot } from '../formats'
import { createPathCheck, ensureSafeWorkspaceDirectory, isInside, lstatOrNull } from '../paths'
import { holdsBlob, type MediaFile } from './registered-files'

const checkPath = createPathCheck({
  escaped: 'Recycle-bin media path escaped its Workspace.',
  linked: () => 'Recycle-bin media preservation does not follow symbolic links.',
})

/** Sees to it that every required blob with a copy in the folders about to be removed has a verified one elsewhere in the workspace. */
export async function preserveReferencedRecycleMedia(
  store: LocalStore,
  workspaceRoot: string,
  removalRoots: readonly string[],
  requiredBlobHashes: ReadonlySet<string>,
): Promise<void> {
  for (const root of removalRoots) {
    if (!isInside(workspaceRoot, root) || isInside(root, workspaceMediaRoot(workspaceRoot)))
      throw new Error('Invalid recycle-bin removal root.')
    await checkPath(workspaceRoot, root)
  }
  const isDoomed = createAncestorTest(removalRoots)
  for (const [blobHash, paths] of groupFileLocations(store)) {
    if (!requiredBlobHashes.has(blobHash) || !paths.some(isDoomed)) continue
    if (!isBlobHash(blobHash)) throw new Error(`Unsupported shared media hash: ${String(blobHash)}`)
    const inside = paths.filter((path) => isInside(workspaceRoot, path))
    const survivors = inside.filter((path) => !isDoomed(path))
    let filePath = await findVerifiedCopy(workspaceRoot, blobHash, survivors)
    if (!filePath) {
      const source = await findVerifiedCopy(workspaceRoot, blobHash, inside.filter(isDoomed))
      if (!source) throw new Error(`Shared media ${blobHash} has no verified Workspace copy; nothing was deleted.`)
      filePath = await copyIntoMediaStore(workspaceRoot, { blobHash, filePath: source })
    }
    store.blobs.registerAssetFilePath(blobHash, filePath)
  }
}

/** Answers the copy's path. It is verified and on the disk before it gets its name, and a file that has that name is never replaced. */
export async function copyIntoMediaStore(workspaceRoot: string, { blobHash, filePath }: MediaFile): Promise<string> {
  const mediaRoot = workspaceMediaRoot(workspaceRoot)
  const extension = /^\.[a-z0-9]{1,16}$/.exec(extname(filePath).toLowerCase())?.[0] ?? ''
  const target = blobFilePath(mediaRoot, blobHash, extension)
  if (!(await checkPath(workspaceRoot, target))) {
    await ensureSafeWorkspaceDirectory(workspaceRoot, mediaRoot)
    return (await storeBlobFile(mediaRoot, readChunks(filePath), extension, blobHash)).filePath
  }
  if (await holdsBlob(target, blobHash)) return target
  throw new Error('Existing Workspace media failed SHA-256 verification; nothing was deleted.')
}

/** The paths of each blob's registered copies, the newest first. */
export function groupFileLocations(store: LocalStore): Map<string, string[]> {
  const groups = new Map<string, string[]>()
  for (const { blobHash, filePath } of store.blobs.listAssetFileLocations())
    groups.set(blobHash, [...(groups.get(blobHash) ?? []), filePath])
  return groups
}

async function findVerifiedCopy(workspaceRoot: string, blobHash: string, paths: readonly string[]): Promise<string | undefined> {
  for (const path of paths) {
    if ((await checkPath(workspaceRoot, path)) && (await lstatOrNull(path))?.isFile() && (await holdsBlob(path, blobHash))) return path
  }
  return undefined
}

/** Whether a path lies in one of the folders, of which there may be thousands. */
function createAncestorTest(folders: readonly string[]): (path: string) => boolean {
  const known = new Set(folders)
  const test = (path: string): boolean => known.has(path) || (dirname(path) !== path && test(dirname(path)))
  return test
}
