import { assetBytesUrl } from '../asset-bytes'
import { drawSmaller } from './draw-smaller'
import { JobLane } from './job-lane'
import type { CheckWanted, Picture } from './picture-cache'

/** How large a stored image is wanted. */
export type ImageDetail = 'thumbnail' | 'preview' | 'original'
export type SmallDetail = Exclude<ImageDetail, 'original'>

/** The longest side, in pixels. */
const sessionImageMaxDimensions: Record<SmallDetail, number> = { thumbnail: 384, preview: 1024 }

const WEBP_QUALITY = 0.86

/** They may move, or scale without loss. */
const NEVER_SMALLER = ['image/gif', 'image/svg+xml']

const decodes = new JobLane(2)

/** Reads a stored image at the size of the detail. With `cacheOnly` it must have been made before and lie on the disk. */
export async function prepareSessionImage(
  source: string,
  detail: SmallDetail,
  cacheOnly: boolean,
  checkWanted: CheckWanted,
): Promise<Picture> {
  const response = await fetch(assetBytesUrl(imagePreviewUrl(source, detail, cacheOnly)), { cache: 'no-store' })
  if (cacheOnly && response.headers.get('X-Tovan-Image-Preview') !== detail) {
    await response.body?.cancel()
    throw new Error('The prepared image is not in the disk cache.')
  }
  if (!response.ok) throw new Error(`Unable to load local media (${response.status}).`)
  checkWanted()
  const fetched = await response.blob()
  checkWanted()
  // As small as that, it needn't be decoded before it is shown.
  const isReady = cacheOnly && detail === 'thumbnail'
  const picture = await openPicture(fetched, isReady ? loadImage : decodeImage, checkWanted)
  const size = { width: picture.decoded.naturalWidth, height: picture.decoded.naturalHeight }
  const maxDimension = sessionImageMaxDimensions[detail]
  if (Math.max(size.width, size.height) <= maxDimension || NEVER_SMALLER.includes(fetched.type)) return keepSmallDecoded(picture)
  try {
    if (cacheOnly) throw new Error('The cached image exceeds the preview budget.')
    const smaller = await drawSmaller(picture.decoded, size, maxDimension, WEBP_QUALITY)
    checkWanted()
    return keepSmallDecoded(await openPicture(smaller ?? fetched, decodeImage, checkWanted))
  } finally {
    URL.revokeObjectURL(picture.objectUrl)
  }
}

function imagePreviewUrl(source: string, detail: SmallDetail, cacheOnly = false): string {
  const url = new URL(source)
  url.searchParams.set('preview', detail)
  if (cacheOnly) url.searchParams.set('cacheOnly', '1')
  return url.href
}

/**
 * An image element shows this source without a blank frame afterwards, as long as `image` is kept. Whoever takes the source away again says
 * so with `left`: the browser leaves it open for good how the decoding has ended, and nothing else would be decoded.
 */
export async function decodeImage(
  image: HTMLImageElement,
  source: string,
  checkWanted: CheckWanted,
  left = new Promise<void>(() => {}),
): Promise<void> {
  await decodes.run(async () => {
    checkWanted()
    image.src = source
    const decoded = image.decode().catch((cause) => {
      throw new Error('Unable to decode local media.', { cause })
    })
    await Promise.race([decoded, left])
  })
  checkWanted()
}

/**
 * An image element can show this source, and decodes it when it is drawn. To decode it before, the browser waits for its next frame, and
 * hundreds of small pictures on a large canvas would wait for one after the other.
 */
async function loadImage(image: HTMLImageElement, source: string): Promise<void> {
  await new Promise((resolve, reject) => {
    image.onload = resolve
    image.onerror = () => reject(new Error('Unable to load local media.'))
    image.src = source
  })
}

async function openPicture(blob: Blob, open: typeof decodeImage, checkWanted: CheckWanted) {
  const objectUrl = URL.createObjectURL(blob)
  const decoded = new Image()
  try {
    await open(decoded, objectUrl, checkWanted)
  } catch (error) {
    URL.revokeObjectURL(objectUrl)
    throw error
  }
  return { objectUrl, decoded, bytes: Math.max(1, decoded.naturalWidth * decoded.naturalHeight * 4) }
}

function keepSmallDecoded({ objectUrl, decoded, bytes }: Awaited<ReturnType<typeof openPicture>>): Picture {
  const isSmall = Math.max(decoded.naturalWidth, decoded.naturalHeight) <= sessionImageMaxDimensions.thumbnail
  return { objectUrl, bytes, decoded: isSmall ? decoded : undefined }
}
