/*
 * Decides whether a folder may serve as the workspace root, and separates failures of the folder
 * from other errors. The validation throws workspace failures for places that aren't allowed, and
 * lets file system errors through as they are. Errors wrapped as mount errors are the ones that
 * later read as "unavailable".
 */
import { randomUUID } from 'node:crypto'
import { realpath, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { failureMessage } from '#schema/generation/technical-message'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { writeProbePrefix } from '../formats'
import { isInside } from '../paths'

/** The folder is gone, can't be used, or is no longer the one that was mounted. */
export class WorkspaceMountError extends Error {}

export function failureStatus(error: unknown): 'unavailable' | 'error' {
  return error instanceof WorkspaceMountError ? 'unavailable' : 'error'
}

export async function asMountError(check: () => Promise<void>): Promise<void> {
  await check().catch((cause: unknown) => {
    throw new WorkspaceMountError(failureMessage(cause), { cause })
  })
}

export async function validateRoot(
  rootPath: string,
  forbiddenFolders: readonly string[],
  { probeWrite }: { probeWrite: boolean },
): Promise<void> {
  if (!isAbsolute(rootPath)) throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace path must be absolute.')
  // Only a filesystem root is its own parent, as "/" is.
  if (dirname(rootPath) === rootPath)
    throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'The filesystem root cannot be used as a Workspace.')
  // A path that can't be resolved, such as one that doesn't exist yet, is compared as it is
  // spelled.
  const real = (path: string) => realpath(path).catch(() => resolve(path))
  for (const folder of forbiddenFolders) {
    // Compares both the spelled and the resolved paths, so a link that leads into a forbidden
    // folder is refused too.
    if (isInside(resolve(folder), rootPath) || isInside(await real(folder), await real(rootPath))) {
      throw workspaceFailure(
        'WORKSPACE_FOLDER_NOT_ALLOWED',
        'TovanStudio application and internal data directories cannot be used as a Workspace.',
      )
    }
  }
  if (!(await stat(rootPath)).isDirectory())
    throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'Workspace path must point to a folder.')
  if (!probeWrite) return
  const probe = join(rootPath, `${writeProbePrefix}${randomUUID()}.tmp`)
  // The flag "wx" refuses to overwrite a file. An error in the removal is swallowed, so the result
  // is that of the write alone.
  await writeFile(probe, 'TovanStudio Workspace write test\n', { flag: 'wx' }).finally(() => rm(probe, { force: true }).catch(() => {}))
}
