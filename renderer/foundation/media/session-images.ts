import { JobLane } from './job-lane'
import { type CachedPicture, PictureCache } from './picture-cache'
import { decodeImage, type ImageDetail, prepareSessionImage, type SmallDetail } from './prepare-session-image'

const MB = 1024 * 1024

/** What is shown while the picture that is wanted isn't there yet. */
const BEST_FIRST: Record<ImageDetail, SmallDetail[]> = {
  thumbnail: ['thumbnail', 'preview'],
  preview: ['preview', 'thumbnail'],
  original: ['preview', 'thumbnail'],
}

/** Small copies of stored images, for as long as the page and its account last. */
class SessionImages {
  readonly cache = new PictureCache({ maxEntries: 160, maxBytes: 128 * MB, maxDecodedBytes: 16 * MB })
  /** Reads previews that the main process has on disk; the others are made in a lane of their own, which is slower. */
  readonly #cached = new JobLane(8)
  readonly #preparing = new JobLane(2)

  find(source: string, detail: ImageDetail): CachedPicture | undefined {
    for (const each of BEST_FIRST[detail]) {
      const picture = this.cache.find(createImageCacheKey(source, each))
      if (picture) return picture
    }
    return undefined
  }

  /** The image is here or on its way until the returned function is called. */
  want(source: string, detail: SmallDetail, onFailure: () => void): () => void {
    const { loading, release } = this.cache.want(createImageCacheKey(source, detail), source, async (checkWanted) => {
      const prepare = (cacheOnly: boolean) => () => {
        checkWanted()
        return prepareSessionImage(source, detail, cacheOnly, checkWanted)
      }
      return this.#cached.run(prepare(true)).catch(() => this.#preparing.run(prepare(false)))
    })
    let isWaiting = true
    void loading.then((isLoaded) => isWaiting && !isLoaded && onFailure())
    return () => {
      isWaiting = false
      release()
    }
  }

  /** Tells when the original can take the place of a smaller copy without a blank frame. Without such a copy that is now. */
  awaitOriginal(source: string, onReady: () => void): () => void {
    if (!this.find(source, 'original')) {
      onReady()
      return () => {}
    }
    const image = new Image()
    let isWaiting = true
    let leave = () => {}
    const left = new Promise<void>((resolve) => (leave = resolve))
    const checkWanted = () => {
      if (!isWaiting) throw new Error('The image is no longer visible.')
    }
    // The smaller copy stays if it fails.
    this.#preparing.run(() => decodeImage(image, source, checkWanted, left)).then(onReady, () => {})
    return () => {
      isWaiting = false
      image.removeAttribute('src')
      leave()
    }
  }
}

export const sessionImages = new SessionImages()

function createImageCacheKey(source: string, detail: SmallDetail): string {
  return `${detail}\0${source}`
}
