/*
 * Keeps the list of earlier videos that lies beside their copies in a project's folder. Reading
 * drops entries that lack a file name, window or hash, and writing replaces the whole list, so a
 * caller must pass every entry it wants to keep.
 */
import { join } from 'node:path'
import { toList, toRecord } from '#schema/record-reading'
import { assertManifestRelativePath, ensureSafeWorkspaceDirectory } from '../paths'
import { atomicWriteJson, readJson } from './atomic-files'
import { hasTexts, pickTexts } from './markers'

export const mediaVersionsDirectoryName = 'media-versions'
export const mediaVersionListName = '.tovan-media-versions.json'

/** The copy of an earlier video of a node. */
export interface MediaVersionFile {
  /** Inside the folder of the versions. */
  fileName: string
  versionId?: string
  windowId: string
  blobHash: string
  isCurrent: false
  createdAt?: string
}

/** Empty for a project without a list. A listed file may be missing. */
export async function readMediaVersionList(projectDirectory: string): Promise<MediaVersionFile[]> {
  const list = await readJson(join(projectDirectory, mediaVersionsDirectoryName, mediaVersionListName))
  return toList(toRecord(list).assets).flatMap((entry) => {
    if (!hasTexts(entry, 'fileName', 'windowId', 'blobHash')) return []
    const { fileName, windowId, blobHash } = entry
    // Checked for each entry, because the name comes from a file in the folder and is later used
    // as a path.
    assertManifestRelativePath(fileName)
    // Always marked as not current, whatever the entry says.
    return { fileName, ...pickTexts(entry, 'versionId'), windowId, blobHash, isCurrent: false as const, ...pickTexts(entry, 'createdAt') }
  })
}

export async function writeMediaVersionList(
  projectDirectory: string,
  projectId: string,
  assets: readonly MediaVersionFile[],
): Promise<void> {
  const folder = join(projectDirectory, mediaVersionsDirectoryName)
  // The folder must exist first, as the list is written to a temporary file inside it and then
  // renamed.
  await ensureSafeWorkspaceDirectory(projectDirectory, folder)
  await atomicWriteJson(join(folder, mediaVersionListName), { format: 'tovan-project-media-versions', version: 1, projectId, assets })
}
