import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'
import { type DocumentHistory, readDocumentHistory } from '../../store'
import {
  atomicWriteJson,
  historyPrefix,
  listEntityDirectories,
  readJson,
  readOptionalDirectoryEntries,
  type WorkspaceScope,
} from '../formats'
import { lstatOrNull } from '../paths'
import { removeEmptyFolders } from '../paths/safe-move'
import { captureEntityFolder, type EntityFolder } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { isQuiet } from './arrivals'
import { DocumentVersions, joinVersions } from './document-versions'
import { isDocumentKept, keepDocument, loadKeptDocuments } from './kept-documents'
import type { DocumentFile } from './document-files'

const DIGITS = 16
/** Enough for all that a cloud drive may still have on its way. */
const MOST_WRITTEN = 50
/** A computer that has told nothing for so long is gone or at rest. */
const SHARING_MS = 14 * 24 * 60 * 60_000

/** What the other computers that share the folder of a project or World tell there. */
export interface SharedHistories {
  others: DocumentHistory[]
  /** Those of them who have used the folder lately. */
  present: DocumentHistory[]
  /** Whether one of them has used the folder lately. Else its document can only have been edited outside. */
  isShared: boolean
  /** Whether any computer tells, be it this one alone. */
  isTold: boolean
}

/** The canvas of a project, or the file of a World, in a folder that other computers may share. */
export interface SharedDocument {
  /** Of the project or World. */
  id: string
  directory: string
  file: DocumentFile | undefined
  histories: SharedHistories
}

const toShort = (hash: string) => hash.slice(0, DIGITS)

const nameFor = (computerId: string) => `${historyPrefix}${computerId}.json`

/**
 * Each computer that shares a folder has a file there, which nobody else writes: so a cloud drive never has two versions of it. Each counts the
 * documents that it writes, and tells of the last ones how many of each computer's they go back to.
 */
export async function readHistories(context: FolderContext, directory: string, id: string): Promise<SharedHistories> {
  const { workspaces } = context.store
  const found = await listHistories(directory)
  const files = await Promise.all(found.map(async (file) => ({ ...file, history: readDocumentHistory(await readJson(file.path)) })))
  const { written } = workspaces.getDocumentHistory(id)
  const last = files.find(({ name }) => name === nameFor(workspaces.getComputerId()))?.history.written[0]
  // Another computer was set up with a copy of this one's data, or they were put back from a backup: one number would mean two documents.
  if (last && written.length > 0 && !written.some(({ hash }) => hash === last.hash)) startAnew(context, id)
  const others = files.filter(({ name }) => name !== nameFor(workspaces.getComputerId()))
  if (files.length > 0) await loadKeptDocuments(context, id)
  const present = others.filter(isRecent)
  const historiesOf = (list: typeof files) => list.map(({ history }) => history)
  return { others: historiesOf(others), present: historiesOf(present), isShared: present.length > 0, isTold: files.length > 0 }
}

/** Whether another computer has lately used one of the projects or Worlds there. */
export async function isSharedScope({ store }: FolderContext, { rootPath }: WorkspaceScope): Promise<boolean> {
  const own = nameFor(store.workspaces.getComputerId())
  const directories = await Promise.all((['project', 'world'] as const).map((kind) => listEntityDirectories(rootPath, kind)))
  for (const directory of directories.flat())
    if ((await listHistories(directory)).some((file) => file.name !== own && isRecent(file))) return true
  return false
}

/** Whether one of the computers has told of that project or World there. */
export async function isToldOf(directory: string, id: string): Promise<boolean> {
  for (const { path } of await listHistories(directory)) if (toRecord(await readJson(path)).id === id) return true
  return false
}

/** Whether the rest of the folder is still to come, or has moved on. This computer then has nothing to tell there. */
export async function holdsOnlyHistories({ store }: FolderContext, { directory, kind }: EntityFolder): Promise<boolean> {
  const { entries } = await captureEntityFolder(directory, kind)
  const files = [...entries].flatMap(([path, entry]) => (entry.kind === 'file' ? path : []))
  if (files.length === 0 || files.some((path) => !path.startsWith(historyPrefix))) return false
  await rm(join(directory, nameFor(store.workspaces.getComputerId())), { force: true })
  if (files.length > 1) return true
  await removeEmptyFolders(directory, entries)
  return true
}

interface HistoryFile {
  name: string
  path: string
  modifiedAtMs: number
}

const isRecent = ({ modifiedAtMs }: HistoryFile) => Date.now() - modifiedAtMs < SHARING_MS

async function listHistories(directory: string): Promise<HistoryFile[]> {
  const names = (await readOptionalDirectoryEntries(directory)).map(({ name }) => name)
  const told = names.filter((name) => name.startsWith(historyPrefix) && name.endsWith('.json'))
  return Promise.all(
    told.map(async (name) => {
      const path = join(directory, name)
      return { name, path, modifiedAtMs: (await lstatOrNull(path))?.mtimeMs ?? 0 }
    }),
  )
}

function startAnew({ store: { workspaces }, keptDocuments }: FolderContext, id: string): void {
  workspaces.renewComputerId()
  const { canvas } = workspaces.getDocumentHistory(id)
  workspaces.setDocumentHistory(id, { canvas, version: { [canvas]: 1 }, written: [] })
  keptDocuments.set(id, [])
}

/**
 * What the document in a shared folder is to the store's: the one that it was made from, an earlier one, one that goes on from there, or one
 * that was made without knowing that. Undefined when nobody tells yet.
 */
export function compareDocument(context: FolderContext, shared: SharedDocument): 'same' | 'earlier' | 'continued' | 'apart' | undefined {
  const { file, histories } = shared
  if (!file || histories.others.length === 0) return undefined
  const { own, versions } = readVersions(context, shared)
  if (!own.canvas) return undefined
  const hash = toShort(file.hash)
  if (hash === own.canvas) return 'same'
  const theirs = versions.find(hash)
  if (!theirs) return undefined
  const [hasOurs, isKnown] = [versions.covers(theirs, own.version), versions.covers(own.version, theirs)]
  if (hasOurs === isKnown) return 'apart'
  return hasOurs ? 'continued' : 'earlier'
}

/** Whether the store's has all of it. */
export function isKnownDocument(context: FolderContext, shared: SharedDocument): boolean {
  const relation = compareDocument(context, shared)
  return relation === 'same' || relation === 'earlier'
}

/** For what is told of one document in two folders. */
export function joinHistories(one: SharedHistories, other: SharedHistories): SharedHistories {
  return {
    others: [...one.others, ...other.others],
    present: [...one.present, ...other.present],
    isShared: one.isShared || other.isShared,
    isTold: one.isTold || other.isTold,
  }
}

/** The last document that this computer has had and the one in the folder goes back to. */
export function findCommonDocument(context: FolderContext, shared: SharedDocument): JsonRecord | undefined {
  const { versions } = readVersions(context, shared)
  const theirs = versions.find(toShort(shared.file?.hash ?? ''))
  const kept = context.keptDocuments.get(shared.id) ?? []
  return theirs && kept.find(({ version }) => versions.covers(theirs, version))?.document
}

/** Whether what another computer has done in the folder may be there only in part. */
export function isArriving(context: FolderContext, shared: SharedDocument): boolean {
  const { own, versions } = readVersions(context, shared)
  const isTold = shared.histories.present.some(({ version }) => !versions.covers(own.version, version))
  return shared.histories.isShared && (isTold || isQuiet(context, shared.id))
}

/** The one that this computer has last found in the folder, or written there. */
export function findLastDocument({ store, keptDocuments }: FolderContext, id: string): JsonRecord | undefined {
  const { canvas } = store.workspaces.getDocumentHistory(id)
  return keptDocuments.get(id)?.find(({ hash }) => hash === canvas)?.document
}

/** To be told of each document of the folder that the store's has all of now. */
export async function rememberAdopted(context: FolderContext, shared: SharedDocument, document: object): Promise<void> {
  const { own, versions } = readVersions(context, shared)
  const hash = toShort(shared.file?.hash ?? '')
  const version = versions.find(hash) ?? { [hash]: 1 }
  if (own.canvas !== hash) saveHistory(context, shared, { ...own, canvas: hash, version: joinVersions(own.version, version) })
  await keepDocument(context, shared, versions, { hash, version, document: toRecord(document) })
}

/** To be told of each document before it is written, so that no other computer meets one of which nobody tells. */
export async function rememberWritten(context: FolderContext, shared: SharedDocument, next: { hash: string; document: object }) {
  const { own, versions, computerId } = readVersions(context, shared)
  const hash = toShort(next.hash)
  if (hash === own.canvas) return
  const known = versions.resolve(joinVersions(own.version, versions.find(own.canvas) ?? {}))
  const version = { ...known, [computerId]: (known[computerId] ?? 0) + 1 }
  const others = own.written.filter((former) => former.hash !== hash)
  saveHistory(context, shared, { canvas: hash, version, written: [{ hash, version }, ...others].slice(0, MOST_WRITTEN) })
  await keepDocument(context, shared, versions, { hash, version, document: toRecord(next.document) })
  if (shared.histories.isTold) await shareHistory(context, shared)
}

/** Whoever gets a project or World from its folder begins, and goes on even before the others have seen that and join in. */
export async function shareHistory(context: FolderContext, shared: SharedDocument): Promise<void> {
  const { own, versions } = readVersions(context, shared)
  await atomicWriteJson(join(shared.directory, nameFor(context.store.workspaces.getComputerId())), { id: shared.id, ...own })
  const last = { hash: own.canvas, version: versions.find(own.canvas) ?? { [own.canvas]: 1 } }
  if (toShort(shared.file?.hash ?? '') !== own.canvas || (await isDocumentKept(context, shared, last))) return
  // It was written before anybody shared the folder.
  const document = await shared.file?.read()
  const told = { ...shared, histories: { ...shared.histories, isTold: true } }
  if (isRecord(document)) await keepDocument(context, told, versions, { ...last, document })
}

function saveHistory({ store }: FolderContext, { id }: SharedDocument, history: DocumentHistory): void {
  store.workspaces.setDocumentHistory(id, history)
}

function readVersions({ store }: FolderContext, { histories, id }: SharedDocument) {
  const own = store.workspaces.getDocumentHistory(id)
  const versions = new DocumentVersions([own, ...histories.others].flatMap(({ written }) => written))
  return { own, versions, computerId: toShort(store.workspaces.getComputerId()) }
}
