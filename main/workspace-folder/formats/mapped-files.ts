import { dirname, join } from 'node:path'
import { safeSegment, uniquePath } from '../paths'
import { moveWithoutOverwrite } from '../paths/safe-move'

export interface MappedFile {
  /** Left out for a file that is yet to be written. */
  currentPath?: string
  folder: string
  title: string
  extension: string
  /** The title from which the present name was made, when that is known. */
  sourceTitle?: string
  /** The title that the present name gives. */
  fileTitle: string
}

/** "Shot-2" still is the file of "Shot". */
export function mappedTitleIsUnchanged(sourceTitle: string | undefined, fileTitle: string, desiredTitle: string): boolean {
  const [file, desired] = [fileTitle.normalize('NFKC'), desiredTitle.normalize('NFKC')]
  if (sourceTitle !== undefined) return sourceTitle.normalize('NFKC') === desired
  return file === desired || (file.startsWith(desired) && /^-([2-9]|[1-9]\d+)$/.test(file.slice(desired.length)))
}

/** Keeps the file where it is while its title is unchanged, and moves it to a free name otherwise. */
export async function resolveMappedFilePath({
  currentPath,
  folder,
  title,
  extension,
  sourceTitle,
  fileTitle,
}: MappedFile): Promise<string> {
  if (currentPath && dirname(currentPath) === folder) {
    const isNamedSo = currentPath === join(folder, safeSegment(title, 'asset') + extension)
    if (isNamedSo || mappedTitleIsUnchanged(sourceTitle, fileTitle, title)) return currentPath
  }
  const path = await uniquePath(folder, title, extension)
  if (currentPath) await moveWithoutOverwrite(currentPath, path)
  return path
}
