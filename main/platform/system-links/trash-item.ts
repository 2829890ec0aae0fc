import { lstat } from 'node:fs/promises'
import { resolve } from 'node:path'

/** Moves a file or folder to the system's trash, from where the user can take it back. */
export async function trashItem(path: string): Promise<void> {
  await lstat(path)
  // Its many files would slow down every start.
  const { default: trash } = await import('trash')
  await trash(resolve(path), { glob: false })
}
