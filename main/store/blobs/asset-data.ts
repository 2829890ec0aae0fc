/*
 * Turns a generated result that came as text, a data URL or bare base64, into bytes and a media
 * type. The data URL wins when both are given.
 */
import { normalizeMimeType } from '#schema/media-types'

export interface AssetData {
  data: Uint8Array
  mimeType: string | null
}

export interface EncodedAsset {
  dataUrl?: string
  base64Data?: string
  mimeType?: string | null
}

export function decodeGeneratedAssetInput({ dataUrl, base64Data, mimeType }: EncodedAsset): AssetData {
  const given = normalizeMimeType(mimeType)
  if (dataUrl) {
    const decoded = decodeDataUrl(dataUrl)
    // The caller's type goes before the one in the URL.
    return { data: decoded.data, mimeType: given ?? decoded.mimeType }
  }
  // An empty string counts as absent.
  if (!base64Data) throw new Error('Generated asset input must include dataUrl or base64Data.')
  return { data: Buffer.from(base64Data, 'base64'), mimeType: given }
}

function decodeDataUrl(dataUrl: string): AssetData {
  if (!dataUrl.startsWith('data:')) throw new Error('Generated asset dataUrl must use the data: scheme.')
  const comma = dataUrl.indexOf(',')
  if (comma < 0) throw new Error('Generated asset dataUrl is malformed.')
  const [mediaType, ...parameters] = dataUrl.slice('data:'.length, comma).split(';')
  const body = dataUrl.slice(comma + 1)
  // Without the base64 parameter the body is percent-encoded text: 'data:text/plain,a%20b' gives
  // 'a b'.
  const data = parameters.includes('base64') ? Buffer.from(body, 'base64') : Buffer.from(decodeURIComponent(body))
  return { data, mimeType: normalizeMimeType(mediaType) }
}
