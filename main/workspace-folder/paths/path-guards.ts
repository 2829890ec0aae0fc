import { lstat, mkdir, realpath } from 'node:fs/promises'
import { isAbsolute, join, relative, sep } from 'node:path'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { errorCode, lstatOrNull } from './file-status'

/** Whether the path is the root itself or lies beneath it. */
export function isInside(root: string, path: string): boolean {
  const rest = relative(root, path)
  return rest !== '..' && !rest.startsWith(`..${sep}`) && !isAbsolute(rest)
}

/** The target must exist inside the root and be reached without a symbolic link. */
export async function assertSafeWorkspacePath(root: string, target: string): Promise<void> {
  if (!isInside(root, target)) throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace path escaped its scope.')
  const found = await Promise.all([root, ...stepsBelow(root, target)].map((step) => lstat(step)))
  if (found[0]?.isSymbolicLink()) throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace scope must not be a symlink.')
  if (!found.some((step) => step.isSymbolicLink())) return
  if (!isInside(await realpath(root), await realpath(target)))
    throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace symlink escaped its scope.')
  throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace operations do not follow symlinks.')
}

/** The root itself is never made: it may be a drive that was unplugged. */
export async function ensureSafeWorkspaceDirectory(root: string, folder: string): Promise<void> {
  await assertSafeWorkspacePath(root, root)
  if (!isInside(root, folder)) throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace directory escaped its scope.')
  for (const step of stepsBelow(root, folder)) {
    const found = (await lstatOrNull(step)) ?? (await makeDirectory(step))
    if (!found.isDirectory()) throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace directory cannot be a symlink or a file.')
  }
}

/** As it is written into manifests: with "/" on every system, since a folder moves from one to another. */
export function manifestPath(folder: string, path: string): string {
  return relative(folder, path).split(sep).join('/')
}

/** Earlier versions wrote "\\" on Windows. Elsewhere a file's name can have it, and those of world images follow a "/". */
export function readManifestPath(path: string): string {
  return path.includes('/') ? path : path.replaceAll('\\', '/')
}

export function isManifestRelativePath(path: string): boolean {
  const hasOddSegment = path.split(/[\\/]/).some((segment) => ['', '.', '..'].includes(segment))
  return !hasOddSegment && !/^[a-z]:/i.test(path) && !path.includes('\0')
}

export function assertManifestRelativePath(path: string): void {
  if (!isManifestRelativePath(path))
    throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace manifest contains an unsafe relative path. No files were changed.')
}

/** A single entry of a folder, without a way into another. */
export function isPlainName(name: unknown): name is string {
  return typeof name === 'string' && isManifestRelativePath(name) && !/[\\/]/.test(name)
}

export interface PathCheckMessages {
  escaped: string
  linked: (relativePath: string) => string
}

/** Makes a check for paths that may be missing. It answers whether the path exists, and fails on a link or outside the root. */
export function createPathCheck({ escaped, linked }: PathCheckMessages): (root: string, path: string) => Promise<boolean> {
  return async (root, path) => {
    if (!isInside(root, path)) throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', escaped)
    for (const step of [root, ...stepsBelow(root, path)]) {
      const found = await lstatOrNull(step)
      if (!found) return false
      if (found.isSymbolicLink()) throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', linked(relative(root, step)))
    }
    return true
  }
}

function stepsBelow(root: string, target: string): string[] {
  const segments = relative(root, target).split(sep).filter(Boolean)
  return segments.map((_, index) => join(root, ...segments.slice(0, index + 1)))
}

async function makeDirectory(path: string) {
  await mkdir(path).catch((error: unknown) => {
    if (errorCode(error) !== 'EEXIST') throw error
  })
  return lstat(path)
}
