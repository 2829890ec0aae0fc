import { capturePoster, type PosterFrame } from './capture-poster'
import { JobLane } from './job-lane'
import { blobHashOf } from './local-asset-url'
import { type CheckWanted, type Picture, PictureCache } from './picture-cache'

/** A view that just opened has more urgent work. */
const START_DELAY_MS = 500

/** One still picture for each stored video, for as long as the page and its account last. */
class SessionPosters {
  readonly cache = new PictureCache({ maxEntries: 80, maxBytes: 64 * 1024 * 1024 })
  readonly #making = new JobLane(1)

  /** The poster is here or on its way until the returned function is called. */
  want(source: string, frame: PosterFrame): () => void {
    const key = posterKey(source, frame)
    return this.cache.want(key, key, (checkWanted) => this.#make(source, frame, checkWanted)).release
  }

  #make(source: string, frame: PosterFrame, checkWanted: CheckWanted): Promise<Picture> {
    const wasIdle = this.#making.isIdle
    return this.#making.run(async () => {
      if (wasIdle) await new Promise((resolve) => setTimeout(resolve, START_DELAY_MS))
      checkWanted()
      return generatePoster(source, frame)
    })
  }
}

export const sessionPosters = new SessionPosters()

export function posterKey(source: string, frame: PosterFrame): string {
  return `${frame}\0${source}`
}

async function generatePoster(source: string, frame: PosterFrame): Promise<Picture> {
  if (!window.tovan) return capturePoster(source, frame)
  const preview = await window.tovan.localStore.getVideoPreview({ videoBlobHash: blobHashOf(source) ?? '', frame })
  if (!preview) throw new Error('The video has no preview.')
  const picture = await fetch(`data:${preview.mimeType};base64,${preview.base64Data}`)
  return { objectUrl: URL.createObjectURL(await picture.blob()), bytes: preview.width * preview.height * 4 }
}
