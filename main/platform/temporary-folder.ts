import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isProgramRunning } from './programs'

/** Behind the prefix stands the process that works in the folder. */
const NAME = /^tovan-[a-z-]+-p(\d+)-\w{6}$/

/** Whoever makes one removes it. Should the studio be killed before, the next start does. */
export function makeTemporaryFolder(prefix: string, parent = tmpdir()): Promise<string> {
  return mkdtemp(join(parent, `${prefix}p${process.pid}-`))
}

/** A fresh folder for what runs write, which goes with all of it whatever the outcome. */
export async function inTemporaryFolder<Result>(
  prefix: string,
  work: (folder: string) => Promise<Result>,
  parent?: string,
): Promise<Result> {
  const folder = await makeTemporaryFolder(prefix, parent)
  try {
    return await work(folder)
  } finally {
    // Virus scanners on Windows hold new files for a moment. The work is done all the same, and the next start clears away the rest.
    await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 }).catch(() => {})
  }
}

/** A studio that was killed during an export leaves up to the whole film. */
export async function removeAbandonedFolders(): Promise<void> {
  const parent = tmpdir()
  const names = await readdir(parent).catch(() => [])
  const abandoned = names.filter((name) => {
    const processId = Number(NAME.exec(name)?.[1])
    return processId > 0 && processId !== process.pid && !isProgramRunning(processId)
  })
  await Promise.all(abandoned.map((name) => rm(join(parent, name), { recursive: true, force: true }).catch(() => {})))
}
