import type { LocalStore, MediaTools } from '../store'
import { probeCanvasExternalMedia } from './probe-media'
import { StoredVideoFrames } from './stored-video-frames'

export { WebImages } from './web-images'

/** Reads media with ffmpeg, as far as this build can. The store itself then learns the size and length of new videos, too. */
export function createMediaTools(store: LocalStore): Partial<MediaTools> {
  const frames = new StoredVideoFrames(store)
  store.blobs.setMediaProbe(probeCanvasExternalMedia)
  return {
    probeCanvasExternalMedia,
    extractStoredVideoFrame: (frame) => frames.extractStoredVideoFrame(frame),
    extractStoredVideoPosterFrame: (video) => frames.extractStoredVideoPosterFrame(video),
    getStoredVideoFrameMetadata: (video) => frames.getStoredVideoFrameMetadata(video),
    getStoredVideoPreview: (video) => frames.getStoredVideoPreview(video),
  }
}
