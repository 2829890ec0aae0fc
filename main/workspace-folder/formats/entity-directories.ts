import { join } from 'node:path'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { hasFormat, hasTexts } from './markers'
import { readJson, readOptionalDirectoryEntries } from './atomic-files'
import {
  entityDirectoryKind,
  type EntityKind,
  isIgnoredName,
  projectManifestName,
  trashCategories,
  worldManifestName,
} from './folder-names'

const MANIFESTS_AT_ONCE = 32

/** Also those in the folders "projects" and "worlds", where earlier versions kept them. */
export async function listEntityDirectories(scopeRoot: string, kind: EntityKind): Promise<string[]> {
  const list = async (folder: string) => {
    const entries = await readOptionalDirectoryEntries(folder)
    const wanted = entries.filter(({ name }) => entityDirectoryKind(name) === kind && !isIgnoredName(name))
    if (wanted.some((entry) => entry.isSymbolicLink()))
      throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace entity must not be a symbolic link.')
    return { entries, paths: wanted.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name)) }
  }
  const { entries, paths } = await list(scopeRoot)
  const collection = entries.find(({ name }) => name === trashCategories[kind])
  if (collection?.isSymbolicLink())
    throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace collection must not be a symbolic link.')
  return collection?.isDirectory() ? [...paths, ...(await list(join(scopeRoot, collection.name))).paths] : paths
}

/** The id in the folder's manifest. Its list of files is not looked at, so that a fault there concerns this entity alone. */
export async function readEntityId(directory: string, kind: EntityKind): Promise<string | undefined> {
  const manifest = await readJson(join(directory, kind === 'project' ? projectManifestName : worldManifestName))
  const idField = `${kind}Id` as const
  return hasFormat(manifest, `tovan-${kind}-directory`) && hasTexts(manifest, idField, 'workspaceId', 'name')
    ? manifest[idField]
    : undefined
}

/** The folders of a scope by the id in their manifests. A folder that was copied has its id twice. */
export async function indexEntityDirectories(scopeRoot: string, kind: EntityKind): Promise<Map<string, string[]>> {
  const directories = await listEntityDirectories(scopeRoot, kind)
  const index = new Map<string, string[]>()
  for (let start = 0; start < directories.length; start += MANIFESTS_AT_ONCE) {
    const batch = directories.slice(start, start + MANIFESTS_AT_ONCE)
    const found = await Promise.all(batch.map(async (directory) => ({ directory, id: await readEntityId(directory, kind) })))
    for (const { directory, id } of found) if (id !== undefined) index.set(id, [...(index.get(id) ?? []), directory])
  }
  return index
}

export function soleEntityDirectory(directories: readonly string[] = []): string | undefined {
  if (directories.length > 1) throw new Error('Duplicate Workspace entity identity; original directories were retained.')
  return directories[0]
}
