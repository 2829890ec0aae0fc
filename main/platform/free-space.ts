import { statfs } from 'node:fs/promises'
import { toRecord, toText } from '#schema/record-reading'

/** What may still be written to the drive of a folder, in bytes. One that can't be asked has no room. */
export async function measureFreeBytes(folder: string): Promise<number> {
  const found = await statfs(folder).catch(() => undefined)
  return found ? found.bavail * found.bsize : 0
}

/** Also when the user's share of the drive is used up. */
export const isDriveFull = (error: unknown): boolean => /^(ENOSPC|EDQUOT|SQLITE_FULL)$/.test(toText(toRecord(error).code))
