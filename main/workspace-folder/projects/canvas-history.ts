import { join } from 'node:path'
import { type JsonRecord, toList, toRecord, toTexts } from '#schema/record-reading'
import { atomicWriteJson, canvasHistoryPrefix, readJson, readOptionalDirectoryEntries } from '../formats'
import type { FolderContext } from '../service/folder-context'
import type { ProjectFolder } from './project-folder'

const DIGITS = 16
const MOST_CANVASES = 200
/** Enough for what is written until another computer's canvas arrives. They share all nodes that stayed the same. */
const MOST_DOCUMENTS = 20

const toShort = (hash: string) => hash.slice(0, DIGITS)

const nameFor = (computerId: string) => `${canvasHistoryPrefix}${computerId}.json`

/**
 * Each computer that shares a folder has a file there, which nobody else writes: so a cloud drive never has two versions of it. It lists
 * each canvas that this computer has written with those that it went back to.
 */
export async function readHistories(
  { store }: FolderContext,
  directory: string,
): Promise<Pick<ProjectFolder, 'otherHistory' | 'hasHistories'>> {
  const own = nameFor(store.workspaces.getComputerId())
  const names = (await readOptionalDirectoryEntries(directory)).map(({ name }) => name)
  const all = names.filter((name) => name.startsWith(canvasHistoryPrefix) && name.endsWith('.json'))
  const others = await Promise.all(all.filter((name) => name !== own).map((name) => readJson(join(directory, name))))
  return {
    otherHistory: others.flatMap((history) => toList(toRecord(history).origins).map(toTexts)),
    hasHistories: all.length > 0,
  }
}

/** Empty for a folder that nobody shares, whose canvas can only have been edited outside. */
export function isShared({ otherHistory }: Pick<ProjectFolder, 'otherHistory'>): boolean {
  return otherHistory.length > 0
}

/**
 * What the canvas in a shared folder is to the store's: the one that it was made from, an earlier one, one that goes on from there, or one
 * that was made without knowing that. Undefined when nobody tells yet.
 */
export function compareCanvas(
  { store }: FolderContext,
  { canvas, otherHistory, manifest }: ProjectFolder,
): 'same' | 'earlier' | 'continued' | 'apart' | undefined {
  const { latest, origins } = store.workspaces.getCanvasHistory(manifest.projectId)
  if (!canvas || latest.length === 0 || otherHistory.length === 0) return undefined
  const hash = toShort(canvas.hash)
  if (latest.includes(hash)) return 'same'
  const history = [...origins, ...otherHistory]
  const theirs = listOrigins(history, [hash])
  if (latest.every((own) => theirs.has(own))) return 'continued'
  if (listOrigins(history, latest).has(hash)) return 'earlier'
  return theirs.size > 1 ? 'apart' : undefined
}

function listOrigins(history: readonly string[][], canvases: readonly string[]): Set<string> {
  const told = history.filter(({ length }) => length > 1)
  const [origins, found] = [new Map(told.map(([canvas = '', ...from]) => [canvas, from])), new Set(canvases)]
  for (const canvas of found) for (const origin of origins.get(canvas) ?? []) found.add(origin)
  return found
}

/** The last canvas that this computer has had and the one in the folder goes back to. */
export function findCommonCanvas(
  { store, knownCanvases }: FolderContext,
  { canvas, otherHistory, manifest: { projectId } }: ProjectFolder,
): JsonRecord | undefined {
  const { origins } = store.workspaces.getCanvasHistory(projectId)
  const theirs = listOrigins([...origins, ...otherHistory], [toShort(canvas?.hash ?? '')])
  return knownCanvases.get(projectId)?.find(({ hash }) => theirs.has(hash))?.document
}

/** To be told of each canvas of the folder that the store's has all of now. */
export function rememberAdopted(context: FolderContext, folder: ProjectFolder, document: JsonRecord): void {
  const { store } = context
  const { projectId } = folder.manifest
  const { latest, origins } = store.workspaces.getCanvasHistory(projectId)
  const hash = toShort(folder.canvas?.hash ?? '')
  const theirs = listOrigins([...origins, ...folder.otherHistory], [hash])
  const now = [hash, ...latest.filter((own) => !theirs.has(own))]
  if (latest[0] !== hash || latest.length !== now.length) store.workspaces.setCanvasHistory(projectId, { latest: now, origins })
  keepDocument(context, projectId, hash, document)
}

/** To be told of each canvas that the store's was written as. */
export function rememberWritten(context: FolderContext, projectId: string, canvas: { hash: string; document: JsonRecord }): void {
  const { store } = context
  const { latest, origins } = store.workspaces.getCanvasHistory(projectId)
  const hash = toShort(canvas.hash)
  if (!latest.includes(hash)) {
    const others = origins.filter(([known]) => known !== hash)
    store.workspaces.setCanvasHistory(projectId, { latest: [hash], origins: [[hash, ...latest], ...others].slice(0, MOST_CANVASES) })
  }
  keepDocument(context, projectId, hash, canvas.document)
}

function keepDocument({ knownCanvases }: FolderContext, projectId: string, hash: string, document: JsonRecord): void {
  const others = (knownCanvases.get(projectId) ?? []).filter((known) => known.hash !== hash)
  knownCanvases.set(projectId, [{ hash, document }, ...others].slice(0, MOST_DOCUMENTS))
}

/** Whoever gets a project from its folder begins, and goes on even before the others have seen that and join in. */
export async function shareHistory({ store }: FolderContext, { directory, manifest }: ProjectFolder): Promise<void> {
  const { latest, origins } = store.workspaces.getCanvasHistory(manifest.projectId)
  const name = nameFor(store.workspaces.getComputerId())
  await atomicWriteJson(join(directory, name), { origins: [...latest.map((canvas) => [canvas]), ...origins] })
}
