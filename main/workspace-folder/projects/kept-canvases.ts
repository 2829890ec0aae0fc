import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, type JsonRecord, toRecord, toText } from '#schema/record-reading'
import { type CanvasVersion, readCanvasVersion } from '../../store'
import { encodeJsonFile, replaceFile, readJson, readOptionalDirectoryEntries } from '../formats'
import { lstatOrNull, pathExists } from '../paths'
import type { FolderContext } from '../service/folder-context'
import type { CanvasVersions } from './canvas-versions'
import type { ProjectFolder } from './project-folder'

export interface KeptCanvas {
  hash: string
  version: CanvasVersion
  document: JsonRecord
}

/** They share all nodes that stayed the same. */
const MOST_RECENT = 5

/** A canvas may become again what it was, and then goes back to more. */
const nameOf = ({ hash, version }: Omit<KeptCanvas, 'document'>) =>
  `${hash}-${Object.values(version).reduce((sum, count) => sum + count, 0)}.json`

/**
 * What two computers have made of a canvas can only be put together by one that still has it. So each keeps the last canvas that every other is
 * known to have, and some later ones: until the other's work arrives, days may pass and the program end.
 */
export async function keepCanvas(
  context: FolderContext,
  { manifest: { projectId }, histories: { others, isTold } }: ProjectFolder,
  versions: CanvasVersions,
  canvas: KeptCanvas,
): Promise<void> {
  const before = context.keptCanvases.get(projectId) ?? []
  const all = [canvas, ...before.filter((other) => nameOf(other) !== nameOf(canvas))]
  const common = new Set(others.map((other) => all.find(({ version }) => versions.covers(other.version, version))))
  const kept = all.filter((one, index) => index < MOST_RECENT || common.has(one))
  context.keptCanvases.set(projectId, kept)
  if (!isTold) return
  const folder = context.store.workspaces.getKeptCanvasesFolder(projectId)
  await mkdir(folder, { recursive: true })
  const names = new Set((await readOptionalDirectoryEntries(folder)).map(({ name }) => name))
  for (const one of kept.toReversed()) if (!names.delete(nameOf(one))) await replaceFile(join(folder, nameOf(one)), encodeJsonFile(one))
  for (const name of names) await rm(join(folder, name), { force: true })
}

/** Also after a restart. */
export function isCanvasKept(
  { store }: FolderContext,
  { manifest }: ProjectFolder,
  canvas: Omit<KeptCanvas, 'document'>,
): Promise<boolean> {
  return pathExists(join(store.workspaces.getKeptCanvasesFolder(manifest.projectId), nameOf(canvas)))
}

/** After a restart. */
export async function loadKeptCanvases({ store, keptCanvases }: FolderContext, projectId: string): Promise<void> {
  if (keptCanvases.has(projectId)) return
  const folder = store.workspaces.getKeptCanvasesFolder(projectId)
  const files = await Promise.all(
    (await readOptionalDirectoryEntries(folder)).map(async ({ name }) => {
      const path = join(folder, name)
      const { hash, version, document } = toRecord(await readJson(path))
      const keptAt = (await lstatOrNull(path))?.mtimeMs ?? 0
      return isRecord(document) ? [{ keptAt, canvas: { hash: toText(hash), version: readCanvasVersion(version), document } }] : []
    }),
  )
  const latestFirst = files.flat().toSorted((one, other) => other.keptAt - one.keptAt)
  keptCanvases.set(
    projectId,
    latestFirst.map(({ canvas }) => canvas),
  )
}
