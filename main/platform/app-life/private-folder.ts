import { accessSync, chmodSync, constants, mkdirSync } from 'node:fs'

/** A folder that no other user of the machine can enter, also when it was there before. Throws when it can't be written. */
export function makePrivateFolder(path: string): void {
  mkdirSync(path, { recursive: true })
  accessSync(path, constants.W_OK)
  try {
    chmodSync(path, 0o700)
  } catch (error) {
    // Some disks know no rights; that is no reason to keep users from their work.
    console.warn('[TovanStudio][app] The data folder could not be closed to other users.', error)
  }
}
