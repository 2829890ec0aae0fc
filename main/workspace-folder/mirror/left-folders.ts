import { rm } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { hashFile } from '../../store/blobs/blob-files'
import { classifyProjectFile, historyPrefix, isMediaKind, mediaVersionListName, readEntityId, replaceFile, serializeJson } from '../formats'
import { ensureSafeWorkspaceDirectory, uniquePath } from '../paths'
import { moveWithoutOverwrite } from '../paths/safe-move'
import { adoptLeftProject } from '../projects/adopt-project'
import { findLiveEntity, forgetRegisteredFiles, relocateRegisteredFiles } from '../recycle-bin'
import { captureEntityFolder, type EntityFolder, entityIdentity, holdsFiles, manifestNames } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { adoptLeftWorld } from '../worlds/adopt-world'
import { awaitRest } from './arrivals'
import { createManifest } from './entity-folders'
import { removeManifestCopies } from './manifest-copies'
import { retireMediaFile } from './media-files'
import { readHistories } from './shared-histories'

/** What is left of an entity's folder when one computer has renamed it while another was writing there: a cloud drive keeps both. */
export interface LeftFolder extends EntityFolder {
  id: string
  /** Where the entity is now. */
  place: string
}

/** Takes in what was done there, and gives what only its user knows to the entity's present folder. Fails while more may come. */
export async function joinLeftFolder(context: FolderContext, left: LeftFolder): Promise<void> {
  const { store, watchers, arrivals } = context
  const { directory, kind, id } = left
  const entity = findLiveEntity(store, kind, id)
  if (!entity) return
  awaitRest(context, directory)
  watchers.unwatchEntity(directory)
  if (holdsFiles(await captureEntityFolder(directory, kind))) {
    if ((await readEntityId(directory, kind)) === undefined)
      await replaceFile(join(directory, manifestNames[kind]), serializeJson(createManifest(kind, { ...entity, id })))
    await clear(context, left, await adoptContent(context, left))
  }
  // Only what file managers leave behind is in it.
  if (!holdsFiles(await captureEntityFolder(directory, kind))) await rm(directory, { recursive: true, force: true })
  forgetRegisteredFiles(store, directory)
  arrivals.delete(directory)
}

/** Answers the hashes of all files there that the entity has. */
async function adoptContent(context: FolderContext, left: LeftFolder): Promise<Set<string>> {
  const { writtenDocuments, pending } = context
  const { kind, id, place } = left
  const identity = entityIdentity(kind, id)
  const written = writtenDocuments.get(identity)
  const histories = await readHistories(context, place, id)
  try {
    return await (kind === 'project' ? adoptLeftProject : adoptLeftWorld)(context, left, histories)
  } finally {
    // That is of the present folder.
    if (written) writtenDocuments.set(identity, written)
    else writtenDocuments.delete(identity)
    pending.markDirty(kind, id)
  }
}

async function clear(context: FolderContext, left: LeftFolder, known: ReadonlySet<string>): Promise<void> {
  const { directory, kind, place } = left
  await removeManifestCopies(left)
  const { entries } = await captureEntityFolder(directory, kind)
  const isOfStudio = (name: string) => [manifestNames[kind], mediaVersionListName].includes(name) || name.startsWith(historyPrefix)
  for (const path of [...entries].flatMap(([path, entry]) => (entry.kind === 'file' ? path : []))) {
    const [filePath, name] = [join(directory, path), basename(path)]
    const blobHash = isOfStudio(name) ? undefined : `sha256:${await hashFile(filePath)}`
    if (blobHash && !known.has(blobHash)) {
      const folder = join(place, dirname(path))
      await ensureSafeWorkspaceDirectory(place, folder)
      const target = await uniquePath(folder, basename(name, extname(name)), extname(name))
      await moveWithoutOverwrite(filePath, target)
      relocateRegisteredFiles(context.store, filePath, target)
    } else if (blobHash && isMediaKind(classifyProjectFile(name) ?? 'text')) await retireMediaFile(context, { blobHash, filePath })
    else await rm(filePath, { force: true })
  }
}
