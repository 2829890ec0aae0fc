/*
 * Describes media as stored assets without keeping their bytes. Generated input is first decoded
 * to a blob, while a chosen file is one already; both are then hashed, and the hash serves as
 * their identity. `importBrowserAssetFromFile` serves the single choice here as well as the import
 * of several files elsewhere. Images get a data URL as their preview, other media get none.
 */
import type { AssetImport, GeneratedAssetInput } from '#bridge/local-store/files'
import { inferAssetKind, normalizeMimeType } from '#schema/media-types'
import type { StoredAsset } from '#schema/records/stored-asset'
import { pickBrowserFile, withDot } from '../asset-files/pick-files'
import type { ContentStore } from '../local-store'
import { now } from './timestamps'

/**
 * Used only when a generated asset's file name has no extension of its own.
 */
const EXTENSIONS = new Map([
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/webp', '.webp'],
  ['image/gif', '.gif'],
  ['image/svg+xml', '.svg'],
  ['audio/mpeg', '.mp3'],
  ['audio/wav', '.wav'],
  ['audio/mp4', '.m4a'],
  ['video/mp4', '.mp4'],
  ['video/quicktime', '.mov'],
])

/** A browser has no place for media. What it answers tells which file it was, and shows images as long as the record is kept. */
export const assetFiles = {
  async storeGeneratedAsset(input) {
    const file = await decodeBrowserGeneratedAssetInput(input)
    // A type that the caller states goes before the one found in the data URL.
    const mimeType = normalizeMimeType(input.mimeType) ?? normalizeMimeType(file.type)
    const blobHash = await hashBlob(file)
    // `||` is needed since `extensionOf` answers an empty text, not null. "voice.ogg" keeps
    // ".ogg", a nameless "image/jpeg" gets ".jpg", and an unlisted type gets ".bin".
    const extension = extensionOf(input.fileName ?? '') || (EXTENSIONS.get(mimeType ?? '') ?? '.bin')
    // Measures that are missing or 0 are left out of the record. An image given as `base64Data`
    // alone has no preview, since only a data URL can serve as one.
    return {
      blobHash,
      kind: input.kind ?? inferAssetKind(mimeType),
      mimeType,
      sizeBytes: file.size,
      ...(input.width && { width: input.width }),
      ...(input.height && { height: input.height }),
      ...(input.durationSeconds && { durationSeconds: input.durationSeconds }),
      fileName: input.fileName || `generated${extension}`,
      filePath: `browser://asset/${blobHash.slice('sha256:'.length)}${extension}`,
      previewUrl: mimeType?.startsWith('image/') ? (input.dataUrl ?? null) : null,
      createdAt: now(),
    }
  },

  async importAssetFile(input) {
    const file = await pickBrowserFile(input?.extensions ?? [])
    // A cancelled choice gives null, which is passed on as the answer.
    return file && importBrowserAssetFromFile(file, input ?? {})
  },
} satisfies Partial<ContentStore>

export async function importBrowserAssetFromFile(file: File, { extensions, kind }: AssetImport): Promise<StoredAsset> {
  // A missing or empty list allows every file. Both sides are in lower case with a dot, so "PNG"
  // in the list admits "one.Png".
  if (extensions?.length && !extensions.map(withDot).includes(extensionOf(file.name))) throw new Error('Unsupported asset file extension.')
  return {
    blobHash: await hashBlob(file),
    kind: kind ?? inferAssetKind(file.type),
    mimeType: file.type || null,
    sizeBytes: file.size,
    fileName: file.name,
    filePath: file.name,
    previewUrl: file.type.startsWith('image/') ? await readDataUrl(file) : null,
    createdAt: now(),
  }
}

async function decodeBrowserGeneratedAssetInput({ dataUrl, base64Data, mimeType }: GeneratedAssetInput): Promise<Blob> {
  // The data URL wins when both forms are given.
  if (dataUrl) {
    // Checked before `fetch`, which would otherwise load any web address given here.
    if (!/^data:/i.test(dataUrl)) throw new Error('Generated asset dataUrl must use the data: scheme.')
    return (await fetch(dataUrl)).blob()
  }
  if (!base64Data) throw new Error('Generated asset input must include dataUrl or base64Data.')
  // `atob` gives one character for each byte, with codes from 0 to 255, so the codes are the bytes
  // themselves. It throws on text that isn't base64.
  const bytes = Uint8Array.from(atob(base64Data), (character) => character.charCodeAt(0))
  return new Blob([bytes], { type: mimeType ?? '' })
}

async function hashBlob(blob: Blob): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', await blob.arrayBuffer())
  // Padding keeps two digits for each byte: 10 becomes "0a", and the 32 bytes always make 64
  // digits.
  return `sha256:${Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('')}`
}

/**
 * A file that can't be read here resolves to null instead of rejecting, so a failed preview alone
 * doesn't stop the import.
 */
function readDataUrl(file: File): Promise<string | null> {
  return new Promise((resolve) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(typeof reader.result === 'string' ? reader.result : null))
    reader.addEventListener('error', () => resolve(null))
    reader.readAsDataURL(file)
  })
}

/**
 * Answers the last extension in lower case with its dot, ".gz" for "one.tar.GZ", or an empty text
 * when the name has no dot.
 */
function extensionOf(fileName: string): string {
  return /\.[^.]*$/.exec(fileName.toLowerCase())?.[0] ?? ''
}
