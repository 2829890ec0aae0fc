import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { extname, join, normalize } from 'node:path'
import { parseRangeHeader } from './byte-range'
import { CODE_PATH } from './own-addresses'
import type { PageHandler, PageResponse } from './page-handler'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.gif': 'image/gif',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.wasm': 'application/wasm',
}

/** Answers with the files of a folder, `index.html` for the folder itself. */
export function serveFolder(folder: string): PageHandler {
  return async ({ url, headers: { range } }): Promise<PageResponse> => {
    const { pathname } = new URL(url)
    const path = normalize(decodeURIComponent(pathname))
    const file = join(folder, path === normalize('/') ? 'index.html' : path)
    const found = await stat(file).catch(() => undefined)
    // Without a body the browser takes this for a failed load, also of a page.
    if (!found?.isFile()) return { status: 404, headers: {} }

    const headers = {
      'Accept-Ranges': 'bytes',
      'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream',
      ...(pathname.startsWith(CODE_PATH) && { 'Cache-Control': 'max-age=31536000, immutable' }),
    }
    const asked = parseRangeHeader(range, found.size)
    if (asked === 'invalid') return { status: 416, headers: { 'Content-Range': `bytes */${found.size}` } }
    if (!asked) return { status: 200, headers: { ...headers, 'Content-Length': `${found.size}` }, body: createReadStream(file) }
    const { first, last } = asked
    return {
      status: 206,
      headers: { ...headers, 'Content-Length': `${last - first + 1}`, 'Content-Range': `bytes ${first}-${last}/${found.size}` },
      body: createReadStream(file, { start: first, end: last }),
    }
  }
}
