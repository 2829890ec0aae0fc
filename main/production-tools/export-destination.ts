import { realpath } from 'node:fs/promises'
import { basename, dirname, extname, isAbsolute, join } from 'node:path'
import { z } from 'zod'
import { listMediaExtensions } from '#schema/media-types'
import { isInside } from '../workspace-folder/paths'
import type { ProductionServices } from './production-services'
import { DESTINATION_TAKEN, isTaken } from './taken-destination'

export type ExportServices = Pick<ProductionServices, 'localStore' | 'media'>

export const destinationPath = z
  .string()
  // An agent is not told where the user's folders are. `expandHomePath` finds them.
  .refine((path) => isAbsolute(path) || /^~[\\/]/.test(path), 'Must be an absolute path, or begin with "~/".')
  .describe('Absolute path, or one like ~/Desktop/film.mp4: of a new file in an existing folder, with an extension of the exported kind.')

/** An agent chooses where files go, so it must not get to make one that the system would run, or the studio read. */
export async function resolveDestination(userDataFolder: string, path: string, extensions: readonly string[]): Promise<string> {
  if (!extensions.includes(extname(path).slice(1).toLowerCase())) {
    throw new Error(`destinationPath must end in ${extensions.map((extension) => `.${extension}`).join(', ')}.`)
  }
  const destination = join(await realpath(dirname(path)), basename(path))
  if (isInside(await realpath(userDataFolder), destination))
    throw new Error("destinationPath must lie outside TovanStudio's own data folder.")
  // Not only when it is copied there: a film may take minutes to render.
  if (await isTaken(destination)) throw new Error(DESTINATION_TAKEN)
  return destination
}

/** Checks the destination now, and answers what copies a stored file there. It never replaces a file. */
export async function prepareExport(
  { localStore, media }: ExportServices,
  path: string,
  kind: 'image' | 'video' | 'audio',
  extensions = listMediaExtensions(kind),
) {
  const destination = await resolveDestination(localStore.userDataFolder, path, extensions)
  return async (blobHash: string) => {
    const file = localStore.blobs.getAssetFile(blobHash)
    if (!file) throw new Error('Asset was not found.')
    await media.exportStoredMediaFile({ blobHash, kind }, file, async () => destination, false)
  }
}
