import { isIP } from 'node:net'
import { extname } from 'node:path'
import type { ImageReference, VideoReference } from '#schema/generation/media-requests'
import { inferReferenceMediaKind } from '#schema/generation/reference-media-kind'
import { extensionFromMimeType, inferMimeType, normalizeMimeType } from '#schema/media-types'
import { downloadWithNetworkSession } from '../../media-submission'
import type { ProductionServices } from '../production-services'

const MAX_BYTES = 200 * 1024 * 1024
const SILENCE_MS = 30_000
const WHOLE_DOWNLOAD_MS = 5 * 60_000
const MOST_REDIRECTS = 5

type Reference = ImageReference & Pick<VideoReference, 'mediaKind'>
interface Referring {
  referenceImages?: Reference[] | undefined
  referenceMedia?: Reference[] | undefined
}

/**
 * The request with stored files in the place of web addresses. What a link leads to may be gone when the clip is made again, and the cloud
 * takes none.
 */
export async function fetchLinkedMedia<Request extends Referring>(services: ProductionServices, request: Request): Promise<Request> {
  const fetchAll = (references: readonly Reference[]) => Promise.all(references.map((reference) => fetchReference(services, reference)))
  const { referenceImages, referenceMedia } = request
  return {
    ...request,
    ...(referenceImages && { referenceImages: await fetchAll(referenceImages) }),
    ...(referenceMedia && { referenceMedia: await fetchAll(referenceMedia) }),
  }
}

async function fetchReference({ localStore, network }: ProductionServices, reference: Reference): Promise<Reference> {
  const { url, ...others } = reference
  if (others.blobHash || !url) return reference
  const refuse = (reason: string) => new Error(`[GENERATION_REFERENCE_NOT_FOUND] ${url} ${reason}. Nothing was ordered.`)
  const { pathname } = new URL(url)
  const options = {
    session: { fetch: fetchPublic(network) },
    maxBytes: MAX_BYTES,
    timeoutMs: SILENCE_MS,
    absoluteTimeoutMs: WHOLE_DOWNLOAD_MS,
  }
  const { statusCode, data, ...answer } = await downloadWithNetworkSession(url, options).catch((error: Error) => {
    throw refuse(`could not be fetched (${error.message})`)
  })
  if (statusCode < 200 || statusCode > 299) throw refuse(`could not be fetched (HTTP ${statusCode})`)
  const wanted = others.mediaKind ?? inferReferenceMediaKind(undefined, pathname)
  const types = [normalizeMimeType(answer.mimeType), inferMimeType(extname(pathname).toLowerCase())]
  const mimeType = types.find((type) => type?.startsWith(`${wanted}/`) && inferMimeType(extensionFromMimeType(type)))
  if (!mimeType) throw refuse(`is no ${wanted}`)
  const fileName = `reference${extensionFromMimeType(mimeType)}`
  const generationSource = { source: 'agent_reference', url }
  const { blobHash } = await localStore.assets.storeGeneratedMedia({ kind: wanted, mimeType, fileName, content: data, generationSource })
  return { ...others, blobHash, ...(wanted !== 'image' && { mediaKind: wanted }) }
}

/** Whoever wrote the address may not be the user, and mustn't reach into their network: neither at once nor by a redirect. */
function fetchPublic({ fetch }: ProductionServices['network']): typeof globalThis.fetch {
  return async (input, init) => {
    let address = new URL(input instanceof Request ? input.url : input)
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects += 1) {
      if (!isPublic(address)) throw new Error(`${address.origin} is no public address`)
      const response = await fetch(address.href, { ...init, redirect: 'manual' })
      const next = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
      if (next === null) return response
      await response.body?.cancel()
      address = new URL(next, address)
    }
    throw new Error('too many redirects')
  }
}

function isPublic({ hostname }: URL): boolean {
  const host = hostname.replace(/^\[|\]$|\.$/gu, '')
  return isIP(host) === 0 && host.includes('.') && !/\.(?:localhost|local|internal|lan|home\.arpa)$/u.test(host)
}
