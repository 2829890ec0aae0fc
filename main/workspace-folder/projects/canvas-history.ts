import { join } from 'node:path'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { type CanvasHistory, readCanvasHistory } from '../../store'
import {
  atomicWriteJson,
  canvasHistoryPrefix,
  listEntityDirectories,
  readJson,
  readOptionalDirectoryEntries,
  type WorkspaceScope,
} from '../formats'
import { lstatOrNull } from '../paths'
import type { FolderContext } from '../service/folder-context'
import { CanvasVersions, joinVersions } from './canvas-versions'
import { isCanvasKept, keepCanvas, loadKeptCanvases } from './kept-canvases'
import type { ProjectFolder } from './project-folder'

const DIGITS = 16
/** Enough for all that a cloud drive may still have on its way. */
const MOST_WRITTEN = 50
/** A computer that has told nothing for so long is gone or at rest. */
const SHARING_MS = 14 * 24 * 60 * 60_000

/** What the other computers that share a project's folder tell there. */
export interface SharedHistories {
  others: CanvasHistory[]
  /** Whether one of them has used the folder lately. Else its canvas can only have been edited outside. */
  isShared: boolean
  /** Whether any computer tells, be it this one alone. */
  isTold: boolean
}

const toShort = (hash: string) => hash.slice(0, DIGITS)

const nameFor = (computerId: string) => `${canvasHistoryPrefix}${computerId}.json`

/**
 * Each computer that shares a folder has a file there, which nobody else writes: so a cloud drive never has two versions of it. Each counts the
 * canvases that it writes, and tells of the last ones how many of each computer's they go back to.
 */
export async function readHistories(context: FolderContext, directory: string, projectId: string): Promise<SharedHistories> {
  const { workspaces } = context.store
  const found = await listHistories(directory)
  const files = await Promise.all(found.map(async (file) => ({ ...file, history: readCanvasHistory(await readJson(file.path)) })))
  const { written } = workspaces.getCanvasHistory(projectId)
  const last = files.find(({ name }) => name === nameFor(workspaces.getComputerId()))?.history.written[0]
  // Another computer was set up with a copy of this one's data, or they were put back from a backup: one number would mean two canvases.
  if (last && written.length > 0 && !written.some(({ hash }) => hash === last.hash)) startAnew(context, projectId)
  const others = files.filter(({ name }) => name !== nameFor(workspaces.getComputerId()))
  if (files.length > 0) await loadKeptCanvases(context, projectId)
  return { others: others.map(({ history }) => history), isShared: others.some(isRecent), isTold: files.length > 0 }
}

/** Whether another computer has lately used one of the projects there. */
export async function isSharedScope({ store }: FolderContext, { rootPath }: WorkspaceScope): Promise<boolean> {
  const own = nameFor(store.workspaces.getComputerId())
  for (const directory of await listEntityDirectories(rootPath, 'project'))
    if ((await listHistories(directory)).some((file) => file.name !== own && isRecent(file))) return true
  return false
}

interface HistoryFile {
  name: string
  path: string
  modifiedAtMs: number
}

const isRecent = ({ modifiedAtMs }: HistoryFile) => Date.now() - modifiedAtMs < SHARING_MS

async function listHistories(directory: string): Promise<HistoryFile[]> {
  const names = (await readOptionalDirectoryEntries(directory)).map(({ name }) => name)
  const told = names.filter((name) => name.startsWith(canvasHistoryPrefix) && name.endsWith('.json'))
  return Promise.all(
    told.map(async (name) => {
      const path = join(directory, name)
      return { name, path, modifiedAtMs: (await lstatOrNull(path))?.mtimeMs ?? 0 }
    }),
  )
}

function startAnew({ store: { workspaces }, keptCanvases }: FolderContext, projectId: string): void {
  workspaces.renewComputerId()
  const { canvas } = workspaces.getCanvasHistory(projectId)
  workspaces.setCanvasHistory(projectId, { canvas, version: { [canvas]: 1 }, written: [] })
  keptCanvases.set(projectId, [])
}

/**
 * What the canvas in a shared folder is to the store's: the one that it was made from, an earlier one, one that goes on from there, or one
 * that was made without knowing that. Undefined when nobody tells yet.
 */
export function compareCanvas(context: FolderContext, folder: ProjectFolder): 'same' | 'earlier' | 'continued' | 'apart' | undefined {
  const { canvas, histories } = folder
  if (!canvas || histories.others.length === 0) return undefined
  const { own, versions } = readVersions(context, folder)
  if (!own.canvas) return undefined
  const hash = toShort(canvas.hash)
  if (hash === own.canvas) return 'same'
  const theirs = versions.find(hash)
  if (!theirs) return undefined
  const [hasOurs, isKnown] = [versions.covers(theirs, own.version), versions.covers(own.version, theirs)]
  if (hasOurs === isKnown) return 'apart'
  return hasOurs ? 'continued' : 'earlier'
}

/** The last canvas that this computer has had and the one in the folder goes back to. */
export function findCommonCanvas(context: FolderContext, folder: ProjectFolder): JsonRecord | undefined {
  const { versions } = readVersions(context, folder)
  const theirs = versions.find(toShort(folder.canvas?.hash ?? ''))
  const kept = context.keptCanvases.get(folder.manifest.projectId) ?? []
  return theirs && kept.find(({ version }) => versions.covers(theirs, version))?.document
}

/** To be told of each canvas of the folder that the store's has all of now. */
export async function rememberAdopted(context: FolderContext, folder: ProjectFolder, document: JsonRecord): Promise<void> {
  const { own, versions } = readVersions(context, folder)
  const hash = toShort(folder.canvas?.hash ?? '')
  const version = versions.find(hash) ?? { [hash]: 1 }
  if (own.canvas !== hash) saveHistory(context, folder, { ...own, canvas: hash, version: joinVersions(own.version, version) })
  await keepCanvas(context, folder, versions, { hash, version, document })
}

/** To be told of each canvas before it is written, so that no other computer meets one of which nobody tells. */
export async function rememberWritten(context: FolderContext, folder: ProjectFolder, canvas: { hash: string; document: JsonRecord }) {
  const { own, versions, computerId } = readVersions(context, folder)
  const hash = toShort(canvas.hash)
  if (hash === own.canvas) return
  const known = versions.resolve(joinVersions(own.version, versions.find(own.canvas) ?? {}))
  const version = { ...known, [computerId]: (known[computerId] ?? 0) + 1 }
  const others = own.written.filter((former) => former.hash !== hash)
  saveHistory(context, folder, { canvas: hash, version, written: [{ hash, version }, ...others].slice(0, MOST_WRITTEN) })
  await keepCanvas(context, folder, versions, { hash, version, document: canvas.document })
  if (folder.histories.isTold) await shareHistory(context, folder)
}

/** Whoever gets a project from its folder begins, and goes on even before the others have seen that and join in. */
export async function shareHistory(context: FolderContext, folder: ProjectFolder): Promise<void> {
  const { own, versions } = readVersions(context, folder)
  await atomicWriteJson(join(folder.directory, nameFor(context.store.workspaces.getComputerId())), own)
  const canvas = { hash: own.canvas, version: versions.find(own.canvas) ?? { [own.canvas]: 1 } }
  if (toShort(folder.canvas?.hash ?? '') !== own.canvas || (await isCanvasKept(context, folder, canvas))) return
  // It was written before anybody shared the folder.
  const document = await folder.canvas?.read()
  const told = { ...folder, histories: { ...folder.histories, isTold: true } }
  if (isRecord(document)) await keepCanvas(context, told, versions, { ...canvas, document })
}

function saveHistory({ store }: FolderContext, { manifest }: ProjectFolder, history: CanvasHistory): void {
  store.workspaces.setCanvasHistory(manifest.projectId, history)
}

function readVersions({ store }: FolderContext, { histories, manifest }: ProjectFolder) {
  const own = store.workspaces.getCanvasHistory(manifest.projectId)
  const versions = new CanvasVersions([own, ...histories.others].flatMap(({ written }) => written))
  return { own, versions, computerId: toShort(store.workspaces.getComputerId()) }
}
