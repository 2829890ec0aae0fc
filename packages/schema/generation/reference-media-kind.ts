import { normalizeMimeType } from '../media-types'
import { isOneOf } from '../record-reading'
import { REFERENCE_MEDIA_KINDS, type ReferenceMediaKind } from './media-requests'

const VIDEO_ENDING = /\.(?:mp4|mov|webm|m4v)(?:$|[?#])/i
const AUDIO_ENDING = /\.(?:mp3|wav|m4a|aac|flac|ogg)(?:$|[?#])/i

/** By its type, else by the ending of one of its file names or addresses. What nothing tells about is an image. */
export function inferReferenceMediaKind(mimeType: string | null | undefined, ...names: (string | null | undefined)[]): ReferenceMediaKind {
  const told = normalizeMimeType(mimeType)?.split('/')[0]
  if (isOneOf(REFERENCE_MEDIA_KINDS, told)) return told
  if (names.some((name) => VIDEO_ENDING.test(name ?? ''))) return 'video'
  return names.some((name) => AUDIO_ENDING.test(name ?? '')) ? 'audio' : 'image'
}
