import { rm } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { parseProjectManifest, projectManifestName, readJson, readOptionalDirectoryEntries } from '../formats'
import type { ProjectFolder } from './project-folder'

/**
 * When two computers write the manifest at the same time, a cloud drive keeps one of the two under another name. It tells nothing that the
 * folder doesn't. Copies of the canvas stay: they may as well be the user's own.
 */
export async function removeManifestCopies({ directory, manifest }: ProjectFolder): Promise<void> {
  const [stem, extension] = [basename(projectManifestName, extname(projectManifestName)), extname(projectManifestName)]
  for (const { name } of await readOptionalDirectoryEntries(directory)) {
    if (name === projectManifestName || !name.startsWith(stem) || !name.endsWith(extension)) continue
    const path = join(directory, name)
    if (parseProjectManifest(await readJson(path))?.projectId === manifest.projectId) await rm(path, { force: true })
  }
}
