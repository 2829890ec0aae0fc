import { createHash, randomUUID } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { encodeJson, parseJson } from '#schema/large-json'
import { runInSteps } from '../../platform/run-in-steps'
import { renameReplacingWithWindowsRetry, retryWhileShared } from '../../platform/shared-files'
import { errorCode, type FolderEntry, listEntries, pathExists } from '../paths'
import { temporaryNameMark } from './folder-names'

/** Undefined for a file that is missing or no JSON. A file that can't be read just now fails, so that nobody takes it for missing. */
export async function readJson(filePath: string): Promise<unknown> {
  try {
    return await runInSteps(parseJson(await readFile(filePath)))
  } catch (error) {
    if (error instanceof SyntaxError || ['ENOENT', 'ENOTDIR', 'EISDIR'].includes(errorCode(error))) return undefined
    throw error
  }
}

export function serializeJson(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`
}

/** The bytes of the same text, which may be longer than one can be. */
export function* encodeJsonFile(value: unknown): Generator<Uint8Array> {
  yield* encodeJson(value, 2)
  yield Buffer.from('\n')
}

/** The 64 digits of the SHA-256. */
export function sha256Hex(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}

export function atomicWriteJson(filePath: string, value: unknown): Promise<string> {
  return atomicWriteBytes(filePath, Buffer.concat([...encodeJsonFile(value)]))
}

/** Leaves a file alone that has these bytes already. Answers their SHA-256. */
async function atomicWriteBytes(filePath: string, bytes: Uint8Array): Promise<string> {
  const present = await readFile(filePath).catch(() => null)
  if (!present?.equals(bytes)) await replaceFile(filePath, bytes)
  return sha256Hex(bytes)
}

/** For a writer that knows the content to be new, and may give it in pieces. The check runs before each attempt to put it in place. */
export async function replaceFile(
  filePath: string,
  content: string | Uint8Array | Iterable<string | Uint8Array>,
  check?: () => Promise<void>,
): Promise<void> {
  const temporary = temporaryPathFor(filePath)
  try {
    await writeFile(temporary, content, { flag: 'wx' })
    await renameReplacingWithWindowsRetry(temporary, filePath, check)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

export function temporaryPathFor(filePath: string): string {
  const marked = temporaryNameMark + randomUUID()
  // Most file systems end at 255 bytes a name.
  return Buffer.byteLength(basename(filePath) + marked) > 255 ? join(dirname(filePath), marked) : filePath + marked
}

/** Empty for a folder that is not there. */
export async function readOptionalDirectoryEntries(folder: string): Promise<FolderEntry[]> {
  try {
    return await retryWhileShared(() => listEntries(folder))
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || !(await pathExists(folder).catch(() => true))) return []
    throw error
  }
}
