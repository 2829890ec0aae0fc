import type { IncomingHttpHeaders } from 'node:http'
import type { Readable } from 'node:stream'

export interface PageRequest {
  /** As the page wrote it, such as `tovan://blob/...` or `http://tovan.localhost/...`. */
  url: string
  method: string
  headers: IncomingHttpHeaders
  body: Readable
}

export interface PageResponse {
  status: number
  headers: Record<string, string | string[]>
  /** Left out for a HEAD request, whatever this holds. */
  body?: Readable | Uint8Array
}

/** Answers requests of the program's pages. A failure reaches the page as a failed load. */
export type PageHandler = (request: PageRequest) => Promise<PageResponse>
