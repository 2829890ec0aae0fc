import { lstat } from 'node:fs/promises'
import { type CompositionData, readExportHistory } from '#schema/canvas/composition/composition-record'
import { type JsonRecord, readString } from '#schema/record-reading'
import { expandHomePath } from '../platform/app-life'
import type { LocalStore } from '../store'
import { isIntact } from '../store/blobs/blob-files'
import { findCanvas, findWindow, type NodeTarget } from './canvas/project-canvas'
import { filmExports } from './film-exports'

/** Why a call can't write where it wants to, known before the user is asked to allow it. */
export async function findTakenDestination(store: LocalStore, args: JsonRecord): Promise<string | undefined> {
  const chosen = readString(args, 'destinationPath')
  if (!chosen) return undefined
  const path = await expandHomePath(chosen)
  const [projectId = '', windowId = ''] = [readString(args, 'projectId'), readString(args, 'windowId')]
  const target = { projectId, windowId }
  // Whoever asks again for a film that was still rendering finds its file there.
  if (filmExports(store, target).find()?.exportPath === path || (await findWrittenFilm(store, target, path))) return undefined
  return (await isTaken(path)) ? DESTINATION_TAKEN : undefined
}

/** The film of a composition, if it was exported to that path and still lies there. Another file of that name is somebody else's. */
export async function findWrittenFilm(store: LocalStore, { projectId, windowId }: NodeTarget, path: string) {
  const canvas = findCanvas(store, projectId)
  const { status, resultBlobHash, exportHistory }: CompositionData = (canvas && findWindow(canvas.document, windowId)?.data) ?? {}
  if (status !== 'complete' || !resultBlobHash) return undefined
  if (!readExportHistory(exportHistory).some(({ outputPath }) => outputPath === path)) return undefined
  const film = store.blobs.getAssetFile(resultBlobHash)
  return film && (await isIntact(path, film.blobHash, film.sizeBytes)) ? film : undefined
}

export const DESTINATION_TAKEN = 'EEXIST: file already exists at destinationPath. Choose another name.'

export const isTaken = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  )
