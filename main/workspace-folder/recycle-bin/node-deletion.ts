/*
 * Turns nodes of a stored canvas document into recycle-bin items that hold each node's window, its
 * relations and its files. For each removed window, the files are looked up in the project
 * manifest and the media version list, gathered in a snapshot, and moved into the payload of a new
 * item. Only once all items exist are the manifest and the version list rewritten without the
 * removed nodes. A failure on the way sends the files of the finished items back. The document
 * itself is only read here.
 */
import { mkdir } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { isRecord, type JsonRecord, readString, toList } from '#schema/record-reading'
import {
  atomicWriteJson,
  type MediaVersionFile,
  mediaVersionsDirectoryName,
  type ProjectAsset,
  projectManifestName,
  readMediaVersionList,
  readProjectManifest,
  writeMediaVersionList,
} from '../formats'
import { assertSafeWorkspacePath, numberedName, pathExists } from '../paths'
import { moveWithoutOverwrite } from '../paths/safe-move'
import { returnNodeFiles } from './node-restore'
import { type EntityPlace, type RecycleBinHost, requireEntityPlace } from './recycle-bin-host'
import { relocateRegisteredFiles } from './registered-files'
import { type CanvasNodeTrashSnapshot, nodeFileName, type NodeTrashFile, type TrashEntry } from './trash-item-format'
import { createTrashItem, moveTrashPath, removeNodePayload } from './trash-moves'

/** Makes an item of each of these nodes of the stored document, with its files; after a failure, of none. The caller saves the canvas. */
export async function moveCanvasNodesToRecycleBin(
  host: RecycleBinHost,
  projectId: string,
  stored: JsonRecord,
  removedIds: Iterable<string>,
): Promise<TrashEntry[]> {
  const place = requireEntityPlace(host, 'project', projectId)
  const directory = await host.findEntityDirectory(place.scope, 'project', projectId)
  if (!directory) throw new Error('Project folder was not found. Rescan the Workspace before deleting nodes.')
  const manifest = await readProjectManifest(directory)
  if (!manifest) throw new Error('Project manifest could not be read before deleting nodes.')
  const versions = await readMediaVersionList(directory)
  const removed = new Set(removedIds)
  const entries: TrashEntry[] = []
  try {
    // Going through the stored windows, not the ids, means that an id without a window makes no
    // item.
    for (const window of toList(stored.windows).filter(isRecord)) {
      if (typeof window.id !== 'string' || !removed.has(window.id)) continue
      const files = await listNodeFiles(directory, window.id, manifest.assets, versions)
      const snapshot = { type: 'canvas-node', projectId, window, ...listRelations(stored, window.id), ...files } as const
      // An entry joins the list only when its item is finished, so the rollback below never meets
      // a half-made one; `undo` in createNodeItem is for those.
      entries.push(await createNodeItem(host, place, directory, window.id, snapshot))
    }
    // An entry that stayed would claim the next file that gets its name.
    const isKept = ({ windowId }: { windowId: string }) => !removed.has(windowId)
    // If writing the version list fails after this, returnNodeFiles adds the moved assets to the
    // manifest again from the `index` kept with each file.
    await atomicWriteJson(join(directory, projectManifestName), { ...manifest, assets: manifest.assets.filter(isKept) })
    if (!versions.every(isKept)) await writeMediaVersionList(directory, projectId, versions.filter(isKept))
    return entries
  } catch (error) {
    // One after the other, because each return reads and rewrites the same project manifest.
    for (const entry of entries) await returnNodeFiles(host, entry)
    throw error
  } finally {
    host.markDirty('project', projectId)
  }
}

export async function createNodeItem(
  { store }: RecycleBinHost,
  { rootPath, scope, name }: EntityPlace,
  directory: string,
  entityId: string,
  snapshot: CanvasNodeTrashSnapshot,
  displayName = readString(snapshot.window, 'title') ?? 'Node',
): Promise<TrashEntry> {
  const { projectId: parentId, window, files } = snapshot
  // The payload path is a parameter because `fill`, `undo` and the finished entry each bring their
  // own.
  const movesInto = (payload: string) =>
    files.map((file) => [join(directory, file.originalRelativePath), join(payload, file.payloadName)] as const)
  const sourcePath = join(directory, files[0]?.originalRelativePath ?? '')
  const entry = await createTrashItem(
    { rootPath, scope, sourcePath, kind: 'node', entityId, displayName, parentId, parentName: name, snapshot, payloadName: 'payload' },
    {
      async fill(payload) {
        await mkdir(payload)
        await atomicWriteJson(join(payload, nodeFileName), window)
        for (const [source, target] of movesInto(payload)) await moveTrashPath(source, target)
      },
      async undo(payload) {
        // The move may have stopped halfway, so only files that reached the payload go back. The
        // payload is removed after that, when they are out of it.
        for (const [source, target] of movesInto(payload)) if (await pathExists(target)) await moveWithoutOverwrite(target, source)
        await removeNodePayload(payload)
      },
    },
  )
  // The store learns the new paths only after the item is complete, so an undone item leaves its
  // registered paths as they were.
  for (const [source, target] of movesInto(entry.payloadPath)) relocateRegisteredFiles(store, source, target)
  return entry
}

function listRelations(document: JsonRecord, windowId: string): Pick<CanvasNodeTrashSnapshot, 'connections' | 'groups'> {
  const [connections, groups] = [toList(document.connections).filter(isRecord), toList(document.groups).filter(isRecord)]
  return {
    connections: connections.filter((connection) => connection.fromWindowId === windowId || connection.toWindowId === windowId),
    groups: groups.filter((group) => toList(group.windowIds).includes(windowId)),
  }
}

/** Each with a name of its own for the payload. */
async function listNodeFiles(
  directory: string,
  windowId: string,
  assets: readonly ProjectAsset[],
  versions: readonly MediaVersionFile[],
): Promise<Required<Pick<CanvasNodeTrashSnapshot, 'files' | 'missingFiles'>>> {
  const isOwn = (file: { windowId: string }) => file.windowId === windowId
  // Assets come first and carry their `index`, versions have none. Restoring tells the two apart
  // by that: the former return to the manifest, the latter to the version list.
  const listed = [
    ...assets.filter(isOwn).map((index) => ({ originalRelativePath: index.relativePath, blobHash: index.blobHash, index })),
    ...versions
      .filter(isOwn)
      .map(({ fileName, blobHash }) => ({ originalRelativePath: `${mediaVersionsDirectoryName}/${fileName}`, blobHash })),
  ]
  const files: NodeTrashFile[] = []
  const missingFiles: NodeTrashFile[] = []
  for (const file of listed) {
    const others = [...files, ...missingFiles]
    // A path listed twice counts once, and the asset wins over the version because it was listed
    // earlier.
    if (others.some((other) => other.originalRelativePath === file.originalRelativePath)) continue
    const path = join(directory, file.originalRelativePath)
    const named = { payloadName: uniquePayloadName(basename(path), others), ...file }
    // An asset without a file is remembered as missing, so that it can still be adopted if it
    // turns up later. A version without a file is dropped.
    if (await pathExists(path)) {
      await assertSafeWorkspacePath(directory, path)
      files.push(named)
    } else if ('index' in file) missingFiles.push(named)
  }
  return { files, missingFiles }
}

/**
 * Files from different folders end up side by side in one payload, next to the node's own JSON
 * file, whose name is therefore taken from the start. Comparing in lower case keeps `Clip.mp4` and
 * `clip.mp4` apart on disks that ignore case.
 */
function uniquePayloadName(name: string, others: readonly NodeTrashFile[]): string {
  const taken = new Set([nodeFileName, ...others.map(({ payloadName }) => payloadName.toLowerCase())])
  for (let number = 1; ; number++) {
    const candidate = numberedName(basename(name, extname(name)), number) + extname(name)
    if (!taken.has(candidate.toLowerCase())) return candidate
  }
}
