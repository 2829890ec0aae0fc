import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { runWithConcurrency } from '#schema/run-with-concurrency'
import { readOptionalDirectoryEntries, temporaryNameMark } from '../formats'
import { lstatOrNull, uniquePath } from '../paths'
import { SerialQueue } from '../service/serial-queue'

/** Each waits for the drive many times. */
const FILES_AT_ONCE = 8
const ABANDONED_AFTER_MS = 60 * 60_000

/**
 * Writes several at once, without those that can wait for another turn when it is theirs. Those of one blob follow each other:
 * the first may take its only copy along. Answers what came of each item.
 */
export async function writeNewFiles<Item extends { blobHash: string }, Entry>(
  items: readonly Item[],
  canWait: (item: Item) => boolean,
  write: (item: Item) => Promise<Entry | undefined>,
): Promise<{ entries: (Entry | undefined)[]; isFinished: boolean }> {
  const alike = new Map<string, number[]>()
  for (const [index, { blobHash }] of items.entries()) alike.set(blobHash, [...(alike.get(blobHash) ?? []), index])
  const entries: (Entry | undefined)[] = Array.from(items, () => undefined)
  let isFinished = true
  await runWithConcurrency([...alike.values()], FILES_AT_ONCE, async (indexes) => {
    for (const index of indexes) {
      const item = items[index]!
      if (canWait(item)) isFinished = false
      else entries[index] = await write(item)
    }
  })
  return { entries, isFinished }
}

/** What a studio that was killed has left of the files that it was writing. Another computer may be writing some now. */
export async function removeAbandonedFiles(directory: string): Promise<void> {
  for (const entry of await readOptionalDirectoryEntries(directory)) {
    const path = join(directory, entry.name)
    const found = entry.isFile() && entry.name.includes(temporaryNameMark) ? await lstatOrNull(path) : null
    // Some systems and cloud drives give a copy the time of its original, also while it is being checked.
    const usedAt = found && Math.max(found.mtimeMs, found.ctimeMs, found.birthtimeMs)
    if (usedAt !== null && usedAt < Date.now() - ABANDONED_AFTER_MS) await rm(path, { force: true })
  }
}

/** As `uniquePath`, for files that are written at the same time. */
export function createNameChooser(): typeof uniquePath {
  const queue = new SerialQueue()
  const chosen = new Set<string>()
  // Most drives of Windows and macOS take both spellings for one file.
  const fold = (path: string) => path.normalize('NFC').toLowerCase()
  return (folder, baseName, extension, isReserved) =>
    queue.run(async () => {
      const isTaken = (path: string) => chosen.has(fold(path)) || isReserved?.(path) === true
      const path = await uniquePath(folder, baseName, extension, isTaken)
      chosen.add(fold(path))
      return path
    })
}
