const LONGEST_NAME_BYTES = 200
/** Windows keeps these names for its devices, whatever follows a dot. */
export const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\..*)?$/i

/** The file name that is offered for the export of a world or project. */
export function packageExportFileName(name: string, kind: 'project' | 'world'): string {
  return kind === 'project'
    ? exportFileName(name, '.tovanproject', 'TovanStudio Project')
    : exportFileName(name, '.world', 'TovanStudio World')
}

/** Where a package keeps the file of a blob. */
export function blobPackagePath(blobHash: string): string {
  return `blobs/sha256/${blobHash.slice('sha256:'.length)}`
}

/** A file name that every operating system takes, made from what users call the thing. */
export function exportFileName(name: string, extension: string, fallback: string): string {
  const base = withoutForbiddenCharacters(name)
  return safeFileName(base.toLowerCase().endsWith(extension) ? base.slice(0, -extension.length) : base, fallback) + extension
}

/** As `exportFileName`, without an extension. */
export function safeFileName(name: string, fallback: string): string {
  let base = withoutForbiddenCharacters(name)
  if (DEVICE_NAME.test(base)) base += '-'
  return trimEnd(cutToBytes(base, LONGEST_NAME_BYTES)) || fallback
}

function withoutForbiddenCharacters(name: string): string {
  return trimEnd(name.trim().replace(/[\\/:*?"<>|]|\p{Cc}/gu, '-'))
}

function trimEnd(name: string): string {
  return name.replace(/[.\s]+$/, '')
}

function cutToBytes(text: string, longest: number): string {
  let [kept, bytes] = ['', 0]
  for (const character of text) {
    bytes += utf8Length(character)
    if (bytes > longest) break
    kept += character
  }
  return kept
}

function utf8Length(character: string): number {
  const code = character.codePointAt(0) ?? 0
  return 1 + [0x80, 0x800, 0x10000].filter((first) => code >= first).length
}
