import { extensionFromMimeType, inferAssetKind, inferMimeType } from './media-types'
import { safeFileName } from './package-file-name'

const USUAL_EXTENSIONS = { image: 'png', video: 'mp4', audio: 'mp3' }

type MediaKind = keyof typeof USUAL_EXTENSIONS

/** The first of the candidates, which have their dots, that fits the kind. It has none itself. */
export function chooseMediaExtension(kind: MediaKind, candidates: readonly string[]): string {
  const type = candidates.map((extension) => inferMimeType(extension.toLowerCase())).find((candidate) => inferAssetKind(candidate) === kind)
  return type ? extensionFromMimeType(type).slice(1) : USUAL_EXTENSIONS[kind]
}

export function normalizeMediaExportFileName(wanted: string | undefined, kind: MediaKind, extension: string): string {
  const name = (wanted ?? '').replace(/[.\s]+$/, '').replace(/\.\w+$/, (ending) => (inferMimeType(ending.toLowerCase()) ? '' : ending))
  return `${safeFileName(name, `tovan-${kind}`)}.${extension}`
}
