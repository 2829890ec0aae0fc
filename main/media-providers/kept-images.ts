import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import type { ProgressEmitter } from '../media-submission'
import type { AdapterServices } from './adapter-services'
import type { ResultOrigin } from './generated-assets'
import { FinalProviderError } from './provider-errors'
import { MB } from './provider-http'

/** For several of the largest images at once, as text. */
const ROOM_BYTES = 100 * MB

/**
 * An image that comes with its answer exists nowhere else. Nothing is ordered without room for its receipt, which lies on the drive
 * of the database: without that the store takes no image either.
 */
export async function requireRoomForImage({ keys }: Pick<AdapterServices, 'keys'>): Promise<void> {
  if ((await keys.mediaTasks.measureRoom()) < ROOM_BYTES)
    throw new FinalProviderError('No drive has room for the image. Nothing was ordered.', { code: 'GENERATION_DRIVE_FULL' })
}

interface AnsweredImage {
  request: ImageGenerationRequest
  /** Itself, or its address. */
  image: Buffer | string
  origin: ResultOrigin
  emit: ProgressEmitter
}

/** An image that can't be fetched or stored now is kept with a receipt, by whose id the interface fetches it later. */
export async function keepingImage<Result>(
  { keys }: Pick<AdapterServices, 'keys'>,
  { request, image, origin, emit }: AnsweredImage,
  finish: () => Promise<Result>,
): Promise<Result> {
  try {
    return await finish()
  } catch (error) {
    const entry = typeof image === 'string' ? { url: image } : { b64_json: image.toString('base64') }
    const taskId = await keys.mediaTasks.keepImage(origin.model ?? '', request, { data: [entry] }, origin)
    emit({ stage: 'downloading', taskId, providerStatus: 'succeeded' })
    throw error
  }
}
