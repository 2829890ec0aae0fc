import { rm } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { toRecord } from '#schema/record-reading'
import { readJson, readOptionalDirectoryEntries } from '../formats'
import { type EntityFolder, manifestNames } from '../scanning/capture'
import type { SharedDocument } from './shared-histories'

/**
 * When two computers write the manifest at the same time, a cloud drive keeps one of the two under another name. It tells nothing that the
 * folder doesn't. Copies of a canvas or World stay: they may as well be the user's own.
 */
export async function removeManifestCopies({ directory, kind, id }: EntityFolder & Pick<SharedDocument, 'id'>): Promise<void> {
  const manifestName = manifestNames[kind]
  const [stem, extension] = [basename(manifestName, extname(manifestName)), extname(manifestName)]
  for (const { name } of await readOptionalDirectoryEntries(directory)) {
    if (name === manifestName || !name.startsWith(stem) || !name.endsWith(extension)) continue
    const path = join(directory, name)
    if (toRecord(await readJson(path))[`${kind}Id`] === id) await rm(path, { force: true })
  }
}
