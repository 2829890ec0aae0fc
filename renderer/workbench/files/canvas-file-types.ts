import type { CanvasMediaKind } from '../node-types/module-definition'

const EXTENSIONS: Record<CanvasMediaKind, readonly string[]> = {
  image: ['.png', '.jpg', '.jpeg', '.webp'],
  video: ['.mp4', '.m4v', '.mov', '.webm'],
  audio: ['.mp3', '.wav', '.m4a', '.aac', '.flac', '.ogg'],
}
const NOVEL_EXTENSIONS = ['.txt', '.md', '.markdown', '.doc', '.docx', '.pdf']
const SPREADSHEET_EXTENSIONS = ['.xlsx', '.csv']

/** What a file chooser offers for a node of each kind. */
export const CANVAS_MEDIA_FILE_ACCEPT: Readonly<Record<CanvasMediaKind, string>> = {
  image: [...EXTENSIONS.image, 'image/png', 'image/jpeg', 'image/webp'].join(','),
  video: [...EXTENSIONS.video, 'video/mp4', 'video/quicktime', 'video/webm'].join(','),
  audio: [...EXTENSIONS.audio, 'audio/*'].join(','),
}

/** What a file chooser offers for the canvas. */
export const CANVAS_IMPORT_FILE_ACCEPT = [
  ...Object.values(CANVAS_MEDIA_FILE_ACCEPT),
  ...NOVEL_EXTENSIONS,
  ...SPREADSHEET_EXTENSIONS,
  ...['text/plain', 'text/markdown', 'text/csv', 'application/msword'],
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  'application/pdf',
].join(',')

type NamedFile = Pick<File, 'name' | 'type'>

/** By the file's name, and only for names that say nothing by its type. */
export function classifyCanvasExternalMedia({ name, type }: NamedFile): CanvasMediaKind | undefined {
  const extension = readExtension(name)
  const kinds = Object.keys(EXTENSIONS) as CanvasMediaKind[]
  return kinds.find((kind) => EXTENSIONS[kind].includes(extension)) ?? kinds.find((kind) => kind === type.split('/')[0])
}

/** What becomes of a file on the canvas. */
export function classifyCanvasFile(file: NamedFile): 'media' | 'novel' | 'spreadsheet' | undefined {
  if (classifyCanvasExternalMedia(file)) return 'media'
  const extension = readExtension(file.name)
  if (NOVEL_EXTENSIONS.includes(extension)) return 'novel'
  return SPREADSHEET_EXTENSIONS.includes(extension) ? 'spreadsheet' : undefined
}

/** "The Ferry" of "The Ferry.docx" and "The Ferry.en.docx". Any other name is a title as it stands. */
export function readNovelTitle(name: string): string {
  return NOVEL_EXTENSIONS.includes(readExtension(name)) ? name.replace(/(?:\.[a-z]{2})?\.[^.]+$/, '') : name
}

function readExtension(name: string): string {
  return /\.[^.]+$/.exec(name.toLowerCase())?.[0] ?? ''
}
