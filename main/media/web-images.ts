import type { WebImage } from '#bridge/local-store/files'
import { PublicWeb } from '../platform/network'

const MAX_BYTES = 50 * 1024 * 1024
const TIMEOUT_MS = 60_000
/** What a canvas shows and generation services take. Other pictures are converted. */
const OWN_TYPES: Readonly<Record<string, string>> = { png: 'image/png', jpeg: 'image/jpeg', webp: 'image/webp' }
const CONVERTED_FORMATS = new Set(['gif', 'heif', 'tiff'])

/** Fetches pictures that the user drags or pastes from web pages, or that are referred to by their address. */
export class WebImages {
  readonly #web: PublicWeb

  constructor(...web: ConstructorParameters<typeof PublicWeb>) {
    this.#web = new PublicWeb(...web)
  }

  async fetch(url: string): Promise<WebImage> {
    const headers = { Accept: 'image/webp,image/png,image/jpeg,image/*;q=0.5' }
    const response = await this.#web.fetch(url, { signal: AbortSignal.timeout(TIMEOUT_MS), headers })
    if (!response.ok) throw new Error(`The image's server answered HTTP ${response.status}.`)
    return toWebImage(await readLimited(response))
  }
}

async function readLimited({ headers, body }: Response): Promise<Buffer> {
  const tooLarge = new Error(`The image is larger than ${MAX_BYTES} bytes.`)
  if (Number(headers.get('content-length')) > MAX_BYTES) {
    await body?.cancel()
    throw tooLarge
  }
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.length
    if (size > MAX_BYTES) throw tooLarge
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** What the bytes are, whatever the server says. */
async function toWebImage(bytes: Buffer): Promise<WebImage> {
  const { default: sharp } = await import('sharp')
  const { format } = await sharp(bytes).metadata()
  const mimeType = OWN_TYPES[format]
  if (mimeType) return { mimeType, bytes }
  if (!CONVERTED_FORMATS.has(format)) throw new Error(`The web address holds no picture but ${format}.`)
  return { mimeType: 'image/png', bytes: await sharp(bytes).rotate().png().toBuffer() }
}
