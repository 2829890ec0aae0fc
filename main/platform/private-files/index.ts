import { randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { renameReplacingWithWindowsRetry } from '../shared-files'

/** Replaces a file that only its owner may read. A crash leaves the old one or the new one, whole. */
export async function replacePrivateFile(path: string, contents: string | Uint8Array): Promise<void> {
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    await writeFile(temporary, contents, { mode: 0o600, flush: true })
    await renameReplacingWithWindowsRetry(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}

export function isMissingFile(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT'
}

/** Runs its jobs one after another. A failure reaches only the caller of its own job. */
export function createQueue() {
  let last: Promise<unknown> = Promise.resolve()
  return <Result>(job: () => Promise<Result>): Promise<Result> => {
    const result = last.then(job)
    last = result.catch(() => {})
    return result
  }
}
