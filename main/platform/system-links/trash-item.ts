import { lstat } from 'node:fs/promises'
import { resolve } from 'node:path'
import trash from 'trash'

/** Moves a file or folder to the system's trash, from where the user can take it back. */
export async function trashItem(path: string): Promise<void> {
  await lstat(path)
  await trash(resolve(path), { glob: false })
}
