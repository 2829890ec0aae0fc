import { relative, sep } from 'node:path'
import { describeHeldFile } from '#schema/held-file'
import { readString } from '#schema/record-reading'
import { isWindowsSharingFailure } from '../../platform/shared-files'
import { temporaryNameMark } from '../formats'
import type { FolderContext } from '../service/folder-context'
import { describeFailure } from '../service/public-errors'

/**
 * On Windows, a file that another program has open can't be replaced or moved: a workbook in a spreadsheet program, or a clip that
 * plays. It is left for a later scan, and keeps nothing else from the folder. Answers `otherwise` then. Without a path, the failure
 * names the file.
 */
export async function unlessHeld<Result, Otherwise>(
  { heldFiles }: FolderContext,
  work: () => Promise<Result>,
  otherwise: Otherwise,
  path?: string,
): Promise<Result | Otherwise> {
  try {
    return await work()
  } catch (error) {
    const held = path ?? readString(error, 'path')
    if (held === undefined || !isWindowsSharingFailure(error)) throw error
    heldFiles.add(held)
    return otherwise
  }
}

/** As the folder's state tells of them. */
export function listHeldFiles({ heldFiles, state }: FolderContext): string[] {
  // Users know neither the media store, where the studio itself may be reading a new clip, nor manifests and half-written files.
  const isOfStudio = (name: string) => name.startsWith('.') || name.includes(temporaryNameMark)
  return [...heldFiles].map((path) =>
    relative(state.rootPath ?? '', path)
      .split(sep)
      .some(isOfStudio)
      ? `[WORKSPACE_RESOURCE_BUSY] ${path}`
      : describeHeldFile(path),
  )
}

/** For a file that could not be read. */
export function describeUnread(error: unknown, path: string): string {
  return isWindowsSharingFailure(error) ? describeHeldFile(path) : describeFailure(error)
}
