import { extname } from 'node:path'
import type { ImageReference, VideoReference } from '#schema/generation/media-requests'
import { inferReferenceMediaKind } from '#schema/generation/reference-media-kind'
import { extensionFromMimeType, inferMimeType, normalizeMimeType } from '#schema/media-types'
import { downloadWithNetworkSession } from '../../media-submission'
import { PublicWeb } from '../../platform/network'
import type { ProductionServices } from '../production-services'

const MAX_BYTES = 200 * 1024 * 1024
const SILENCE_MS = 30_000
const WHOLE_DOWNLOAD_MS = 5 * 60_000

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
  // Whoever wrote the address may not be the user.
  const session = new PublicWeb(network)
  const options = { session, maxBytes: MAX_BYTES, timeoutMs: SILENCE_MS, absoluteTimeoutMs: WHOLE_DOWNLOAD_MS }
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
