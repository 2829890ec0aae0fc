import { lstat } from 'node:fs/promises'
import { type JsonRecord, readString } from '#schema/record-reading'
import { expandHomePath } from '../platform/app-life'
import type { LocalStore } from '../store'
import { filmExports } from './film-exports'

/** Why a call can't write where it wants to, known before the user is asked to allow it. */
export async function findTakenDestination(store: LocalStore, args: JsonRecord): Promise<string | undefined> {
  const chosen = readString(args, 'destinationPath')
  if (!chosen) return undefined
  const path = await expandHomePath(chosen)
  const [projectId = '', windowId = ''] = [readString(args, 'projectId'), readString(args, 'windowId')]
  // Whoever asks again for a film that was still rendering finds its file there.
  if (filmExports(store, { projectId, windowId }).find()?.exportPath === path) return undefined
  return (await isTaken(path)) ? DESTINATION_TAKEN : undefined
}

export const DESTINATION_TAKEN = 'EEXIST: file already exists at destinationPath. Choose another name.'

export const isTaken = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  )
