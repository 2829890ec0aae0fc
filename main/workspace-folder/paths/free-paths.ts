import { extname, join } from 'node:path'
import { inferMimeType } from '#schema/media-types'
import { DEVICE_NAME, safeFileName } from '#schema/package-file-name'
import { pathExists } from './file-status'

const MOST_CANDIDATES = 10_000

/** A name that every system takes for one file or folder and that no listing hides. It gives its own result back unchanged. */
export function safeSegment(name: string, fallback: string): string {
  return safeFileName(name.replace(/^[.\s]+/, '').replace(DEVICE_NAME, '$1-$2'), fallback)
}

/** Tries the candidates numbered 1, 2 and so on, and fails with the message when all are taken. */
export async function firstFreePath(
  candidate: (number: number) => string,
  failure: string,
  isReserved?: (path: string) => boolean,
): Promise<string> {
  for (let number = 1; number <= MOST_CANDIDATES; number++) {
    if (!isReserved?.(candidate(number)) && !(await pathExists(candidate(number)))) return candidate(number)
  }
  throw new Error(failure)
}

/** "Shot", "Shot-2", "Shot-3". */
export function numberedName(base: string, number: number): string {
  return number === 1 ? base : `${base}-${number}`
}

/** An imported picture is titled "port.png", and its file must not become "port.png.png". */
export function withoutExtension(title: string, extension: string): string {
  const own = extname(title)
  const mimeType = inferMimeType(own.toLowerCase())
  const isSameType = mimeType !== null && mimeType === inferMimeType(extension.toLowerCase())
  const ending = isSameType ? own : extension
  return (title.toLowerCase().endsWith(ending.toLowerCase()) && title.slice(0, title.length - ending.length)) || title
}

export function uniquePath(folder: string, baseName: string, extension: string, isReserved?: (path: string) => boolean): Promise<string> {
  const base = safeSegment(withoutExtension(baseName, extension), 'asset')
  return firstFreePath(
    (number) => join(folder, numberedName(base, number) + extension),
    'Could not allocate a unique Workspace file name.',
    isReserved,
  )
}
