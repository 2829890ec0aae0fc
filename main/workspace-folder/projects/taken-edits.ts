import { join } from 'node:path'
import type { JsonRecord } from '#schema/record-reading'
import type { ProjectAsset } from '../formats'
import { hasStamp, type ListedFile } from '../mirror/indexed-files'
import type { FolderContext } from '../service/folder-context'
import { contentHashOf, listNodes } from './node-content'
import type { ProjectFolder } from './project-folder'

/** What the studio has taken from a file that another program has edited. In a shared folder the manifest tells of it only later. */
export interface TakenEdit {
  entry: ProjectAsset
  /** What the manifest tells of the file until then. Anything else there is newer. */
  told: ProjectAsset | undefined
  /** What the node has said since, by its hash. Of a script that is more than the file says, such as which prompts are out of date. */
  storedAs: string | undefined
}

const isSame = (one: ProjectAsset | undefined, other: ProjectAsset) =>
  one?.windowId === other.windowId && one.kind === other.kind && one.blobHash === other.blobHash

/** An entry of the manifest as it would be if that were written by now. */
export function withTakenEdit({ takenEdits }: FolderContext, { directory }: ProjectFolder, entry: ProjectAsset): ProjectAsset {
  const path = join(directory, entry.relativePath)
  const taken = takenEdits.get(path)
  if (!taken) return entry
  if (isSame(taken.told, entry)) return taken.entry
  if (isSame(taken.entry, entry)) taken.told = undefined
  else takenEdits.delete(path)
  return entry
}

/** To be told when the folder's canvas comes into the store. Whoever has changed a node there may not have seen what was taken from its file. */
export function forgetReplacedEdits(
  { takenEdits }: FolderContext,
  { directory }: ProjectFolder,
  before: JsonRecord | null,
  after: JsonRecord,
): void {
  const [former, now] = [before, after].map((document) => new Map(listNodes(document).map((node) => [node.id, node])))
  for (const [path, { entry }] of takenEdits) {
    const { windowId, kind, relativePath } = entry
    const isOfFolder = path === join(directory, relativePath)
    if (isOfFolder && contentHashOf(former?.get(windowId), kind) !== contentHashOf(now?.get(windowId), kind)) takenEdits.delete(path)
  }
}

/** To be told of the files that were looked at, with the canvas as it was before and with their nodes, and the entries that they have now. */
export function noteTakenEdits(
  { takenEdits, store }: FolderContext,
  { directory, manifest }: ProjectFolder,
  files: readonly ListedFile[],
  { before, after, entries }: { before: JsonRecord; after: JsonRecord; entries: readonly ProjectAsset[] },
): void {
  const [former, edited, stored] = [before, after, store.canvas.peekCanvasDocument(manifest.projectId)].map(
    (document) => new Map(listNodes(document).map((node) => [node.id, node])),
  )
  const [told, present] = [manifest.assets, entries].map((assets) => new Map(assets.map((entry) => [entry.relativePath, entry])))
  for (const file of files) {
    const entry = present?.get(file.relativePath)
    // It may wait for what another computer tells of it.
    if (!entry || !hasStamp(file, entry)) continue
    const path = join(directory, file.relativePath)
    const { windowId, kind } = entry
    const isTaken = former?.get(windowId) !== edited?.get(windowId)
    const storedAs = isTaken ? contentHashOf(stored?.get(windowId), kind) : takenEdits.get(path)?.storedAs
    takenEdits.set(path, { entry, told: told?.get(file.relativePath), storedAs })
  }
}
