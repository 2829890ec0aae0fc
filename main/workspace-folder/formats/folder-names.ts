import { basename, extname, join } from 'node:path'
import { safeSegment } from '../paths'

export const workspaceMarkerName = '.tovan-workspace.json'
export const scopeMarkerName = '.tovan-scope.json'
export const projectManifestName = '.tovan-project.json'
export const worldManifestName = '.tovan-world.json'
export const historyPrefix = '.tovan-history-'
export const canvasFileName = 'canvas.json'
export const worldFileName = 'world.json'
export const localScopeDirectoryName = 'local'
export const trashDirectoryName = '.trash'
export const projectsDirectoryName = 'projects'
export const worldsDirectoryName = 'worlds'
const recoveryDirectoryName = 'recovery'
export const internalDirectoryName = '.tovan'
/** Part of the name of every file and folder that is still being written. */
export const temporaryNameMark = '.tovan-tmp-'
export const writeProbePrefix = '.tovan-write-test-'

/** The folders of a scope's recycle bin by the kind of their items, in the order in which they are searched. */
export const trashCategories = { project: projectsDirectoryName, world: worldsDirectoryName, node: 'nodes', asset: 'assets' } as const
export const worldAssetDirectoryNames = { character: 'characters', scene: 'scenes', prop: 'props' } as const

const ignoredFilesystemNoise = new Set(['.ds_store', 'thumbs.db', 'desktop.ini', '.directory', '.localized'])

export type EntityKind = 'project' | 'world'
export type EntitySuffix = `.${EntityKind}`

/** Whether the name is one of a file that is still being written, of what file managers leave behind, or of an open workbook's lock. */
export function isIgnoredName(name: string): boolean {
  if (name.includes(temporaryNameMark) || name.startsWith(writeProbePrefix)) return true
  return name.startsWith('._') || /^~\$.+\.xlsx$/i.test(name) || ignoredFilesystemNoise.has(name.toLowerCase())
}

export function entityDirectoryKind(nameOrPath: string): EntityKind | undefined {
  const name = nameOrPath.toLowerCase()
  if (name.endsWith('.project')) return 'project'
  return name.endsWith('.world') ? 'world' : undefined
}

export function entityDirectoryName(name: string, suffix: EntitySuffix): string {
  return safeSegment(name, suffix === '.project' ? 'Project' : 'World') + suffix
}

/** The name of the entity that a folder or an image file stands for. */
export function cleanEntityName(path: string): string {
  return basename(path, extname(path))
}

export function workspaceMediaRoot(rootPath: string): string {
  return join(rootPath, internalDirectoryName, 'media')
}

export function conflictRecoveryRoot(rootPath: string): string {
  return join(rootPath, internalDirectoryName, recoveryDirectoryName, 'conflicts')
}

export function migrationReceiptRoot(rootPath: string): string {
  return join(rootPath, internalDirectoryName, 'migration')
}
