import type { StoredAsset } from '#schema/records/stored-asset'
import { event, request } from '../method'
import type { ComposeVideoRequest } from '#schema/canvas/composition/composition-export'

export interface VideoFrameMetadata {
  width: number | null
  height: number | null
  durationSeconds: number | null
  frameRate: number
  /** "fallback" for a usual rate, when the video doesn't tell its own. */
  frameRateSource: 'stream' | 'fallback'
  frameCount: number | null
}

export interface VideoTailFrameInput {
  videoBlobHash: string
  /** The canvas node and shot that the frame leads on from. */
  predecessorWindowId: string
  predecessorShotId?: string | null
}

export interface VideoPreview {
  base64Data: string
  mimeType: 'image/png'
  /** 640 at most, as the height. */
  width: number
  height: number
}

export type CapturedVideoFrame = StoredAsset & { metadata: VideoFrameMetadata; frameIndex: number; captureTimeSeconds: number }

export interface StyleAnchor extends StoredAsset {
  presetId: string
  anchorPresetId: string
}

export interface MediaExport {
  blobHash: string
  /** Of an imported picture of which the blob is a smaller copy: that leaves, where it is there. */
  originalBlobHash?: string
  kind: 'image' | 'video' | 'audio'
  fileName?: string
}

export interface MediaPackageExport {
  items: (MediaExport & { kind: 'image' | 'video' })[]
  fileName?: string
}

export const media = {
  extractVideoLastFrame: request<(video: VideoTailFrameInput) => Promise<StoredAsset>>(),
  extractVideoPosterFrame: request<(video: { videoBlobHash: string }) => Promise<StoredAsset>>(),
  /** Stores nothing. Null when the video can't be read. */
  getVideoPreview: request<(video: { videoBlobHash: string; frame?: 'poster' | 'first' }) => Promise<VideoPreview | null>>(),
  getVideoFrameMetadata: request<(video: { videoBlobHash: string }) => Promise<VideoFrameMetadata>>(),
  extractVideoFrame: request<(frame: { videoBlobHash: string; frameIndex: number }) => Promise<CapturedVideoFrame>>(),
  storeBundledStylePreset: request<(presetId: string) => Promise<StoredAsset>>(),
  storeBundledStylePresetAnchors: request<(presetId: string) => Promise<StyleAnchor[]>>(),
  exportMediaFile: request<(file: MediaExport) => Promise<{ status: 'canceled' } | { status: 'exported'; filePath: string }>>(),
  exportMediaPackage:
    request<(files: MediaPackageExport) => Promise<{ status: 'canceled' } | { status: 'exported'; filePath: string; itemCount: number }>>(),
  /** Null when the user names no file for the video, or cancels it. It ends with the page that has asked for it. */
  composeVideo: request<(composition: ComposeVideoRequest, exportId?: string) => Promise<(StoredAsset & { exportPath: string }) | null>>(),
  cancelVideoComposition: request<(exportId: string) => Promise<void>>(),
  /** From 0 to 1. */
  onVideoCompositionProgress: event<{ exportId: string; share: number }>(),
}
