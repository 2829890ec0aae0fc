import { onTestFinished, vi } from 'vitest'
import { clearSessionMediaCache } from './clear-session-media-cache'

let made = 0

/** An address of its own, so that tests don't find each other's pictures. */
export const newSource = () => `tovan://blob/sha256:${String(++made).padStart(64, '0')}`

export async function paint(width: number, height: number, type = 'image/png'): Promise<Blob> {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d')?.fillRect(0, 0, width / 2, height)
  return new Promise((resolve) => canvas.toBlob((blob) => resolve(blob!), type))
}

interface Media {
  file?: Blob
  /** Small copies that the main process has on disk. */
  previews?: { thumbnail?: Blob; preview?: Blob }
}

/** Answers as the main process does for stored media. Returns the queries of the requests, in order. */
export function serveMedia(media: Record<string, Media>): string[] {
  const queries: string[] = []
  const fetchOther = window.fetch
  const answer = vi.spyOn(window, 'fetch').mockImplementation(async (input, init) => {
    const [, path, query = ''] = /\/tovan-asset\/([^?]+)\??(.*)/.exec(input instanceof Request ? input.url : input.toString()) ?? []
    if (path === undefined) return fetchOther(input, init)
    queries.push(query)
    const { file, previews } = media[`tovan://${path}`] ?? {}
    const detail = new URLSearchParams(query).get('preview') as 'thumbnail' | 'preview' | null
    const preview = detail && previews?.[detail]
    if (preview) return new Response(preview, { headers: { 'X-Tovan-Image-Preview': detail } })
    if (!file || query.includes('cacheOnly')) return new Response(null, { status: 404 })
    return new Response(file)
  })
  onTestFinished(() => {
    answer.mockRestore()
    clearSessionMediaCache()
  })
  return queries
}
