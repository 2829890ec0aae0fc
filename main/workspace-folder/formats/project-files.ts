/*
 * Decides from a file's name which kind of project file it is and which title its node gets. Both
 * ignore the case of the extension, and the two double extensions get special treatment
 * throughout.
 */
import { basename, extname } from 'node:path'
import { getCanvasExternalMediaDescriptor } from '../../store/canvas/canvas-external-media'
import { cleanEntityName } from './folder-names'

export const PROJECT_FILE_KINDS = ['image', 'video', 'audio', 'text', 'script', 'storyboard'] as const
export type ProjectFileKind = (typeof PROJECT_FILE_KINDS)[number]

export const scriptFileExtension = '.script.json'
export const storyboardFileExtension = '.storyboard.xlsx'
export const imageExtensions: ReadonlySet<string> = new Set(['.png', '.jpg', '.jpeg', '.webp'])
const textExtensions: ReadonlySet<string> = new Set(['.txt', '.md'])

export function classifyProjectFile(fileName: string): ProjectFileKind | undefined {
  const name = fileName.toLowerCase()
  // The double extensions come first because extname sees only the last part: "a.script.json"
  // would be ".json".
  if (name.endsWith(scriptFileExtension)) return 'script'
  if (name.endsWith(storyboardFileExtension)) return 'storyboard'
  if (imageExtensions.has(extname(name))) return 'image'
  // Undefined if the name fits no known kind.
  return textExtensions.has(extname(name)) ? 'text' : getCanvasExternalMediaDescriptor(name)?.kind
}

/** Whether files of the kind are blobs of the store. The others are written from their node. */
export function isMediaKind(kind: ProjectFileKind): kind is 'image' | 'video' | 'audio' {
  return kind === 'image' || kind === 'video' || kind === 'audio'
}

/** The title that a file gives its node. */
export function cleanProjectFileTitle(path: string, kind: ProjectFileKind): string {
  const extension = kind === 'script' ? scriptFileExtension : kind === 'storyboard' ? storyboardFileExtension : undefined
  // "Night.SCRIPT.json" loses its last 12 characters and gives "Night"; removing only the last
  // extension would leave "Night.SCRIPT".
  return extension && path.toLowerCase().endsWith(extension) ? basename(path).slice(0, -extension.length) : cleanEntityName(path)
}
