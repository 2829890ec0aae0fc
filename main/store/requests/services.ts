import type {
  CapturedVideoFrame,
  MediaExport,
  MediaPackageExport,
  VideoFrameMetadata,
  VideoPreview,
  VideoTailFrameInput,
} from '#bridge/local-store/media'
import type { NovelDocument } from '#bridge/local-store/files'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { SaveDialog } from '../../platform/dialogs'
import type { AssetFile } from '../blobs/blob-store'
import type { ComposeVideoRequest } from '#schema/canvas/composition/composition-export'

/** Answers the path that the user has chosen, or null. */
export type ChooseDestination = (proposal: SaveDialog) => Promise<string | null>

/** Reads, makes and exports stored videos and images. */
export interface MediaTools {
  /** Null for a file without a stream of that kind. */
  probeCanvasExternalMedia(
    filePath: string,
    kind: 'video' | 'audio',
    options: { timeoutMs: number },
  ): Promise<{ width: number | null; height: number | null; durationSeconds: number | null } | null>
  extractStoredVideoTailFrame(video: VideoTailFrameInput): Promise<StoredAsset>
  extractStoredVideoPosterFrame(video: { videoBlobHash: string }): Promise<StoredAsset>
  getStoredVideoPreview(video: { videoBlobHash: string; frame?: 'poster' | 'first' }): Promise<VideoPreview | null>
  getStoredVideoFrameMetadata(video: { videoBlobHash: string }): Promise<VideoFrameMetadata>
  extractStoredVideoFrame(frame: { videoBlobHash: string; frameIndex: number }): Promise<CapturedVideoFrame>
  exportStoredMediaFile(
    request: MediaExport,
    file: AssetFile,
    chooseDestination: ChooseDestination,
    overwrite?: boolean,
  ): Promise<{ status: 'canceled' } | { status: 'exported'; filePath: string }>
  exportStoredMediaPackage(
    request: MediaPackageExport,
    files: AssetFile[],
    chooseDestination: ChooseDestination,
  ): Promise<{ status: 'canceled' } | { status: 'exported'; filePath: string; itemCount: number }>
  composeStoredVideo(
    composition: ComposeVideoRequest,
    exportPath?: string,
    run?: { signal?: AbortSignal; onProgress?: (share: number) => void },
  ): Promise<StoredAsset & { exportPath?: string }>
}

/** Fails with an error that has a `code` of `NovelDocumentErrorCode`. */
export type ParseNovelDocument = (filePath: string) => Promise<NovelDocument>
