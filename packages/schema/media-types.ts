const MIME_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.avif': 'image/avif',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.flac': 'audio/flac',
  '.ogg': 'audio/ogg',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.m4v': 'video/x-m4v',
  '.webm': 'video/webm',
}

const EXTENSIONS: Readonly<Record<string, string>> = {
  ...Object.fromEntries(Object.entries(MIME_TYPES).map(([extension, mimeType]) => [mimeType, extension])),
  'image/jpeg': '.jpg',
  'image/svg+xml': '.svg',
  'audio/x-wav': '.wav',
}

/** The type of files with that extension, which is in lower case and begins with its dot; null for most. */
export function inferMimeType(extension: string): string | null {
  return MIME_TYPES[extension] ?? null
}

export function extensionFromMimeType(mimeType: string | null): string {
  return EXTENSIONS[mimeType ?? ''] ?? '.bin'
}

export function inferAssetKind(mimeType: string | null): string {
  return /^(image|video|audio)\//.exec(mimeType ?? '')?.[1] ?? 'file'
}

/** Without what stands behind the type itself. */
export function normalizeMimeType(mimeType: string | null | undefined): string | null {
  return mimeType?.split(';')[0]?.trim().toLowerCase() || null
}

/** For a file chooser: without their dots. */
export function listMediaExtensions(kind: string): string[] {
  return Object.entries(MIME_TYPES).flatMap(([extension, mimeType]) => (inferAssetKind(mimeType) === kind ? extension.slice(1) : []))
}
