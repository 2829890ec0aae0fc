import { extname } from 'node:path'

export interface CanvasExternalMediaDescriptor {
  kind: 'image' | 'video' | 'audio'
  mimeType: string
  maxBytes: number
}

const MIB = 1024 * 1024
const MAX_BYTES = { image: 100 * MIB, video: 4096 * MIB, audio: 1024 * MIB }

const TYPES: Readonly<Record<string, [kind: CanvasExternalMediaDescriptor['kind'], mimeType: string]>> = {
  '.png': ['image', 'image/png'],
  '.jpg': ['image', 'image/jpeg'],
  '.jpeg': ['image', 'image/jpeg'],
  '.webp': ['image', 'image/webp'],
  '.mp4': ['video', 'video/mp4'],
  '.m4v': ['video', 'video/mp4'],
  '.mov': ['video', 'video/quicktime'],
  '.webm': ['video', 'video/webm'],
  '.mp3': ['audio', 'audio/mpeg'],
  '.wav': ['audio', 'audio/wav'],
  '.m4a': ['audio', 'audio/mp4'],
  '.aac': ['audio', 'audio/aac'],
  '.flac': ['audio', 'audio/flac'],
  '.ogg': ['audio', 'audio/ogg'],
}

/** What a canvas can make of a file with that name; undefined for all others. */
export function getCanvasExternalMediaDescriptor(fileName: string): CanvasExternalMediaDescriptor | undefined {
  const [kind, mimeType] = TYPES[extname(fileName).toLowerCase()] ?? []
  return kind && mimeType ? { kind, mimeType, maxBytes: MAX_BYTES[kind] } : undefined
}
