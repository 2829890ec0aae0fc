import { createHash } from 'node:crypto'
import { lstat, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { parseJson } from '#schema/large-json'
import { runInSteps } from '../../platform/run-in-steps'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { atomicWriteJson, cleanEntityName, encodeJsonFile, replaceFile } from '../formats'
import { lstatOrNull, uniquePath } from '../paths'
import type { WrittenDocument } from '../service/folder-context'
import { hasStamp, stampOf } from './indexed-files'

/** A canvas or world file as it lies in its folder. */
export interface DocumentFile extends WrittenDocument {
  /** Undefined for what is no JSON. */
  read(): Promise<unknown>
}

const HASHED_AT_ONCE = 8 * 1024 * 1024

/** By its path, the last document of another session or program that was read. */
const lastReadings = new Map<string, WrittenDocument>()
/** Some drives tell times in whole seconds or two: a file may change within one and keep its stamp. */
const COARSEST_TIME_MS = 2000

/** Undefined when there is none. A file that is as it was written or read isn't read again: a large one takes long. */
export async function inspectDocumentFile(path: string, written: WrittenDocument | undefined): Promise<DocumentFile | undefined> {
  const found = await lstatOrNull(path)
  if (!found) return undefined
  if (!found.isFile()) throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace content must not contain symbolic links.')
  const stamp = { ...stampOf(found), placedAtMs: found.ctimeMs }
  const known = [written, lastReadings.get(path)].find((document) => hasStamp(stamp, document) && document?.placedAtMs === found.ctimeMs)
  if (known) return { ...known, read: async () => parse(await readFile(path)) }
  const bytes = await readFile(path)
  const document = { ...stamp, hash: await runInSteps(hashInSteps(bytes)) }
  if (Math.abs(Date.now() - stamp.modifiedAtMs) > COARSEST_TIME_MS) lastReadings.set(path, document)
  return { ...document, read: async () => parse(bytes) }
}

/** The hash of each document's file. Stored documents never change, and the scan that follows a save meets the same one again. */
const knownHashes = new WeakMap<object, string>()

/** What the hash of its file is or would be. */
export async function hashDocument(document: object): Promise<string> {
  return knownHashes.get(document) ?? (await encode(document)).hash
}

export async function writeDocumentFile(
  path: string,
  document: object,
  present: WrittenDocument | undefined,
  onWrite?: (hash: string) => void | Promise<void>,
): Promise<WrittenDocument> {
  const asPresent = ({ hash, sizeBytes, modifiedAtMs, placedAtMs }: WrittenDocument) => ({ hash, sizeBytes, modifiedAtMs, placedAtMs })
  if (present && present.hash === knownHashes.get(document)) return asPresent(present)
  const { hash, chunks } = await encode(document)
  if (present?.hash === hash) return asPresent(present)
  if (present?.storedAs === hash) return { ...asPresent(present), storedAs: hash }
  await onWrite?.(hash)
  await replaceFile(path, chunks)
  const placed = await lstat(path)
  return { hash, ...stampOf(placed), placedAtMs: placed.ctimeMs }
}

async function encode(document: object): Promise<{ hash: string; chunks: Uint8Array[] }> {
  const [digest, chunks] = [createHash('sha256'), [] as Uint8Array[]]
  function* read() {
    for (const chunk of encodeJsonFile(document)) {
      digest.update(chunk)
      chunks.push(chunk)
      yield
    }
  }
  await runInSteps(read())
  const hash = digest.digest('hex')
  knownHashes.set(document, hash)
  return { hash, chunks }
}

function* hashInSteps(bytes: Buffer): Generator<void, string> {
  const digest = createHash('sha256')
  for (let start = 0; start < bytes.length; start += HASHED_AT_ONCE) {
    digest.update(bytes.subarray(start, start + HASHED_AT_ONCE))
    yield
  }
  return digest.digest('hex')
}

/** A version of a document that another one replaces unseen stays beside it. */
export async function keepLosingVersion(path: string, document: unknown, which: 'studio' | 'folder'): Promise<void> {
  await atomicWriteJson(await uniquePath(dirname(path), `${cleanEntityName(path)} (${which} version)`, '.json'), document)
}

async function parse(bytes: Buffer): Promise<unknown> {
  try {
    return await runInSteps(parseJson(bytes))
  } catch (error) {
    if (error instanceof SyntaxError) return undefined
    throw error
  }
}
