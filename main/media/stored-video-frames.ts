import type { CapturedVideoFrame, VideoFrameMetadata, VideoPreview, VideoTailFrameInput } from '#bridge/local-store/media'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { LocalStore } from '../store'
import type { GeneratedAsset } from '../store/blobs/asset-intake'
import { extractRepresentativeVideoPosterFrame, extractVideoFrameAtIndex } from './extract-video-frame'
import { freezeLocalOperationAccess } from './operation-access'
import { probeVideoFrameMetadata } from './probe-media'
import { withCurrentAssetFile } from './current-asset-file'
import { extractStableVideoTailFrame } from './extract-tail-frame'

const MAX_PREVIEW_SIZE = 640

/** Takes pictures out of the videos that the store holds. */
export class StoredVideoFrames {
  readonly #store: LocalStore

  constructor(store: LocalStore) {
    this.#store = store
  }

  async extractStoredVideoFrame(request: { videoBlobHash: string; frameIndex: number }): Promise<CapturedVideoFrame> {
    const { videoBlobHash, frameIndex: requestedFrameIndex } = request
    const assertAccess = freezeLocalOperationAccess(this.#store)
    const { data, metadata, frameIndex, captureTimeSeconds } = await this.#withCurrentAssetFile(videoBlobHash, (filePath) =>
      extractVideoFrameAtIndex(filePath, requestedFrameIndex),
    )
    assertAccess()
    const { width, height, frameRate, frameRateSource } = metadata
    const asset = await this.#storePicture({
      ...{ data, width, height, fileName: `video-frame-${`${frameIndex + 1}`.padStart(6, '0')}.png` },
      generationSource: {
        source: 'canvas_video_frame',
        sourceVideoBlobHash: videoBlobHash,
        ...{ requestedFrameIndex, frameIndex, captureTimeSeconds, frameRate, frameRateSource },
      },
    })
    return { ...asset, metadata, frameIndex, captureTimeSeconds }
  }

  async extractStoredVideoPosterFrame({ videoBlobHash }: { videoBlobHash: string }): Promise<StoredAsset> {
    const assertAccess = freezeLocalOperationAccess(this.#store)
    const poster = await this.#withCurrentAssetFile(videoBlobHash, (filePath) => extractRepresentativeVideoPosterFrame(filePath))
    assertAccess()
    const { data, width, height, captureTimeSeconds, sourceDurationSeconds } = poster
    return this.#storePicture({
      ...{ data, width, height, fileName: 'video-poster.png' },
      generationSource: {
        source: 'canvas_video_poster',
        sourceVideoBlobHash: videoBlobHash,
        captureTimeSeconds,
        ...(sourceDurationSeconds !== null && { sourceDurationSeconds }),
      },
    })
  }

  async extractStoredVideoTailFrame({ videoBlobHash, predecessorWindowId, predecessorShotId }: VideoTailFrameInput): Promise<StoredAsset> {
    const assertAccess = freezeLocalOperationAccess(this.#store)
    const { data, width, height, sourceDurationSeconds, ...choice } = await this.#withCurrentAssetFile(
      videoBlobHash,
      extractStableVideoTailFrame,
    )
    assertAccess()
    return this.#storePicture({
      ...{ data, width, height, fileName: 'continuity-tail-frame.png' },
      generationSource: {
        ...{ source: 'script_previous_last_frame', sourceVideoBlobHash: videoBlobHash, predecessorWindowId, ...choice },
        ...(predecessorShotId && { predecessorShotId }),
        ...(sourceDurationSeconds !== null && { sourceDurationSeconds }),
      },
    })
  }

  async getStoredVideoFrameMetadata({ videoBlobHash }: { videoBlobHash: string }): Promise<VideoFrameMetadata> {
    const assertAccess = freezeLocalOperationAccess(this.#store, { readOnly: true })
    const metadata = await this.#withCurrentAssetFile(videoBlobHash, probeVideoFrameMetadata)
    assertAccess()
    return metadata
  }

  async getStoredVideoPreview(request: { videoBlobHash: string; frame?: 'poster' | 'first' }): Promise<VideoPreview | null> {
    const { videoBlobHash, frame } = request
    const assertAccess = freezeLocalOperationAccess(this.#store, { readOnly: true })
    const poster = await this.#withCurrentAssetFile(videoBlobHash, (filePath) =>
      extractRepresentativeVideoPosterFrame(filePath, frame),
    ).catch(() => null)
    assertAccess()
    if (!poster || !this.#store.blobs.getAssetFile(videoBlobHash)) return null
    const { data, width, height } = poster
    if (!width || !height || Math.max(width, height) > MAX_PREVIEW_SIZE) throw new Error('Video preview dimensions are invalid.')
    return { base64Data: data.toString('base64'), mimeType: 'image/png', width, height }
  }

  #withCurrentAssetFile<Result>(blobHash: string, work: (filePath: string) => Promise<Result>): Promise<Result> {
    return withCurrentAssetFile(this.#store, blobHash, ({ filePath }) => work(filePath))
  }

  #storePicture({ data, ...picture }: Pick<GeneratedAsset, 'fileName' | 'width' | 'height' | 'generationSource'> & { data: Buffer }) {
    return this.#store.assets.storeGeneratedAsset({ kind: 'image', mimeType: 'image/png', base64Data: data.toString('base64'), ...picture })
  }
}
