import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { parseRangeHeader } from '../../platform/page-server/byte-range'
import type { PageHandler, PageRequest, PageResponse } from '../../platform/page-server/page-handler'
import type { AssetFile } from './blob-store'
import { type ImagePreviewDetail, ImagePreviewCache, imagePreviewDimensions } from './image-preview-cache'
import type { LocalStore } from '../local-store'

/** Every use asks again, since another account may have become active. The bytes themselves never change. */
const assetCacheControl = 'private, no-cache'

/** A stored file may come from anybody. Whatever its type says, it never runs as a page of the program. */
const HARMLESS = {
  'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
  'X-Content-Type-Options': 'nosniff',
}

const PREVIEWABLE = /^image\/(?:png|jpe?g|webp|avif|bmp)$/i
const MEDIA = /^(?:image|video|audio)\/[\w.+-]+$/i

const CHUNK_BYTES = 256 * 1024

/** Shows the stored media under `tovan://blob/` and the blob's hash, to whoever's account is active at each request. */
export function registerTovanAssetProtocol(store: LocalStore, server: { serveAssets(handler: PageHandler): void }): void {
  const imagePreviews = new ImagePreviewCache(join(store.userDataFolder, 'cache', 'image-previews-v1'))
  server.serveAssets((request) => handleAssetRequest(request, store, imagePreviews))
}

async function handleAssetRequest(
  { url, headers }: Pick<PageRequest, 'url' | 'headers'>,
  store: LocalStore,
  imagePreviews: ImagePreviewCache,
): Promise<PageResponse> {
  const blobHash = parseAssetBlobHash(url)
  if (blobHash === null) return refuse(400, 'Invalid asset URL.')
  const file = store.blobs.getAssetFile(blobHash)
  if (!file) return refuse(404, 'Asset not found.')

  const { searchParams } = new URL(url)
  const detail = searchParams.get('preview')
  const cacheOnly = searchParams.get('cacheOnly') === '1'
  if (!isPreviewDetail(detail) || !PREVIEWABLE.test(file.mimeType ?? '')) {
    return cacheOnly ? { status: 404, headers: {} } : answerFile(file, headers)
  }
  const preview = await readPreview(file, detail, cacheOnly, imagePreviews).catch(() => null)
  // Making the preview took a while.
  const current = store.blobs.getAssetFile(blobHash)
  if (!current) return refuse(404, 'Asset not found.')
  if (preview) return answerPreview(preview, blobHash, detail, headers)
  return cacheOnly ? { status: 404, headers: {} } : answerFile(current, headers)
}

/** Null for an address that names no blob. */
function parseAssetBlobHash(url: string): string | null {
  const { host, pathname } = new URL(url)
  const blobHash = decodeURIComponent(pathname.slice(1))
  return host === 'blob' && /^sha256:[0-9a-f]{64}$/i.test(blobHash) ? blobHash : null
}

async function readPreview(
  { blobHash, filePath }: AssetFile,
  detail: ImagePreviewDetail,
  cacheOnly: boolean,
  imagePreviews: ImagePreviewCache,
): Promise<Buffer | null> {
  const path = cacheOnly ? await imagePreviews.find(blobHash, detail) : await imagePreviews.get(blobHash, filePath, detail)
  return path === null ? null : readFile(path)
}

function answerPreview(preview: Buffer, blobHash: string, detail: ImagePreviewDetail, request: PageRequest['headers']): PageResponse {
  const entityTag = `"${blobHash}:preview-v1:${detail}"`
  const headers = {
    'Cache-Control': assetCacheControl,
    ETag: entityTag,
    'Content-Type': 'image/webp',
    'X-Tovan-Image-Preview': detail,
    'Access-Control-Expose-Headers': 'X-Tovan-Image-Preview',
  }
  if (isEtagMatch(request['if-none-match'], entityTag)) return { status: 304, headers }
  return { status: 200, headers: { ...headers, 'Content-Length': `${preview.length}` }, body: preview }
}

async function answerFile({ blobHash, filePath, mimeType }: AssetFile, request: PageRequest['headers']): Promise<PageResponse> {
  const found = await stat(filePath).catch(() => null)
  if (!found) return refuse(404, 'Asset not found.')
  const { size } = found
  const cacheHeaders = createAssetCacheHeaders(blobHash)
  const asked = parseRangeHeader(request.range, size)
  if (asked === 'invalid') {
    return { status: 416, headers: { 'Accept-Ranges': 'bytes', 'Content-Range': `bytes */${size}`, 'Cache-Control': 'no-store' } }
  }
  if (!asked && isEtagMatch(request['if-none-match'], cacheHeaders.ETag)) {
    return { status: 304, headers: { 'Accept-Ranges': 'bytes', ...cacheHeaders } }
  }
  const { first, last } = asked ?? { first: 0, last: size - 1 }
  return {
    status: asked ? 206 : 200,
    headers: {
      'Accept-Ranges': 'bytes',
      ...cacheHeaders,
      ...HARMLESS,
      ...(asked && { 'Content-Range': `bytes ${first}-${last}/${size}` }),
      'Content-Length': `${last - first + 1}`,
      'Content-Type': mimeType && MEDIA.test(mimeType) ? mimeType : 'application/octet-stream',
    },
    body: size === 0 ? undefined : createReadStream(filePath, { start: first, end: last, highWaterMark: CHUNK_BYTES }),
  }
}

function createAssetCacheHeaders(blobHash: string) {
  return { 'Cache-Control': assetCacheControl, ETag: `"${blobHash}"` }
}

/** The header may hold several tags, and "*" for any. */
function isEtagMatch(ifNoneMatch: string | undefined, entityTag: string): boolean {
  const tags = ifNoneMatch?.split(',').map((tag) => tag.trim().replace(/^W\//, '')) ?? []
  return tags.includes(entityTag) || tags.includes('*')
}

function isPreviewDetail(detail: string | null): detail is ImagePreviewDetail {
  return detail !== null && Object.hasOwn(imagePreviewDimensions, detail)
}

function refuse(status: number, message: string): PageResponse {
  return { status, headers: { 'Content-Type': 'text/plain' }, body: Buffer.from(message) }
}
