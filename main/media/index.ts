import type { LocalStore, MediaTools } from '../store'
import { findImportedOriginal } from '../store/canvas/canvas-image-optimization'
import { composeStoredVideo } from './compose-video'
import { exportStoredMediaFile, exportStoredMediaPackage } from './export-media'
import { probeCanvasExternalMedia } from './probe-media'
import { StoredVideoFrames } from './stored-video-frames'

export { withCurrentAssetFile } from './current-asset-file'
export { extractVideoFrameAtIndex } from './extract-video-frame'
export { freezeLocalOperationAccess } from './operation-access'
export { withPlayableVideo } from './playable-video'
export { probeCanvasExternalMedia, probeVideoFrameMetadata } from './probe-media'
export { runFfmpeg } from './run-ffmpeg'
export { WebImages } from './web-images'

/** Reads, makes and exports media with ffmpeg. The store itself then learns the size and length of new videos, too. */
export function createMediaTools(store: LocalStore): MediaTools {
  const frames = new StoredVideoFrames(store)
  store.blobs.setMediaProbe(probeCanvasExternalMedia)
  return {
    probeCanvasExternalMedia,
    extractStoredVideoFrame: (frame) => frames.extractStoredVideoFrame(frame),
    extractStoredVideoPosterFrame: (video) => frames.extractStoredVideoPosterFrame(video),
    extractStoredVideoTailFrame: (video) => frames.extractStoredVideoTailFrame(video),
    getStoredVideoFrameMetadata: (video) => frames.getStoredVideoFrameMetadata(video),
    getStoredVideoPreview: (video) => frames.getStoredVideoPreview(video),
    composeStoredVideo: (composition, exportPath, run) => composeStoredVideo(store, composition, exportPath, run),
    exportStoredMediaFile: (request, file, ...place) =>
      exportStoredMediaFile(store, request, findImportedOriginal(store, file, request.originalBlobHash), ...place),
    exportStoredMediaPackage: (request, files, chooseDestination) =>
      exportStoredMediaPackage(
        request,
        files.map((file, item) => findImportedOriginal(store, file, request.items[item]?.originalBlobHash)),
        chooseDestination,
      ),
  }
}
