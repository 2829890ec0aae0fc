import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, type JsonRecord, toRecord, toText } from '#schema/record-reading'
import { type DocumentVersion, readDocumentVersion } from '../../store'
import { encodeJsonFile, replaceFile, readJson, readOptionalDirectoryEntries } from '../formats'
import { lstatOrNull, pathExists } from '../paths'
import type { FolderContext } from '../service/folder-context'
import type { DocumentVersions } from './document-versions'
import type { SharedDocument } from './shared-histories'

export interface KeptDocument {
  hash: string
  version: DocumentVersion
  document: JsonRecord
}

/** They share all nodes that stayed the same. */
const MOST_RECENT = 5

/** A document may become again what it was, and then goes back to more. */
const nameOf = ({ hash, version }: Omit<KeptDocument, 'document'>) =>
  `${hash}-${Object.values(version).reduce((sum, count) => sum + count, 0)}.json`

/**
 * What two computers have made of a document can only be put together by one that still has it. So each keeps the last one that every other is
 * known to have, and some later ones: until the other's work arrives, days may pass and the program end. Whoever works alone keeps none.
 */
export async function keepDocument(
  context: FolderContext,
  { id, histories: { others, isShared } }: SharedDocument,
  versions: DocumentVersions,
  next: KeptDocument,
): Promise<void> {
  await loadKeptDocuments(context, id)
  const before = context.keptDocuments.get(id) ?? []
  const all = [next, ...before.filter((other) => nameOf(other) !== nameOf(next))]
  const common = new Set(others.map((other) => all.find(({ version }) => versions.covers(other.version, version))))
  const kept = all.filter((one, index) => index < MOST_RECENT || common.has(one))
  if (isShared) context.keptDocuments.set(id, kept)
  else context.keptDocuments.delete(id)
  const folder = context.store.workspaces.getKeptDocumentsFolder(id)
  await mkdir(folder, { recursive: true })
  const names = new Set((await readOptionalDirectoryEntries(folder)).map(({ name }) => name))
  for (const one of kept.toReversed()) if (!names.delete(nameOf(one))) await replaceFile(join(folder, nameOf(one)), encodeJsonFile(one))
  for (const name of names) await rm(join(folder, name), { force: true })
}

/** Also after a restart. */
export function isDocumentKept({ store }: FolderContext, id: string, document: Omit<KeptDocument, 'document'>): Promise<boolean> {
  return pathExists(join(store.workspaces.getKeptDocumentsFolder(id), nameOf(document)))
}

export function hasKeptDocuments({ store }: FolderContext, id: string): Promise<boolean> {
  return pathExists(store.workspaces.getKeptDocumentsFolder(id))
}

export async function forgetKeptDocuments({ store, keptDocuments }: FolderContext, id: string): Promise<void> {
  keptDocuments.delete(id)
  await rm(store.workspaces.getKeptDocumentsFolder(id), { recursive: true, force: true })
}

/** After a restart. */
export async function loadKeptDocuments({ store, keptDocuments }: FolderContext, id: string): Promise<void> {
  if (keptDocuments.has(id)) return
  const folder = store.workspaces.getKeptDocumentsFolder(id)
  const files = await Promise.all(
    (await readOptionalDirectoryEntries(folder)).map(async ({ name }) => {
      const path = join(folder, name)
      const { hash, version, document } = toRecord(await readJson(path))
      const keptAt = (await lstatOrNull(path))?.mtimeMs ?? 0
      return isRecord(document) ? [{ keptAt, kept: { hash: toText(hash), version: readDocumentVersion(version), document } }] : []
    }),
  )
  const latestFirst = files.flat().toSorted((one, other) => other.keptAt - one.keptAt)
  keptDocuments.set(
    id,
    latestFirst.map(({ kept }) => kept),
  )
}
