import type { Stats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { isRecord } from '#schema/record-reading'

/** Such as "ENOENT"; empty for a failure without a code. */
export function errorCode(error: unknown): string {
  return isRecord(error) && typeof error.code === 'string' ? error.code : ''
}

/** Null when nothing is there. A link is not followed, and any other failure is passed on: it says nothing of what is there. */
export async function lstatOrNull(path: string): Promise<Stats | null> {
  try {
    return await lstat(path)
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error))) return null
    throw error
  }
}

export async function pathExists(path: string): Promise<boolean> {
  return (await lstatOrNull(path)) !== null
}
