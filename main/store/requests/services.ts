import type {
  CapturedVideoFrame,
  MediaExport,
  MediaPackageExport,
  VideoFrameMetadata,
  VideoPreview,
  VideoTailFrameInput,
} from '#bridge/local-store/media'
import type { NovelDocument } from '#bridge/local-store/files'
import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import type {
  LocalWorkspaceState,
  RecycleBinBatchResult,
  RecycleBinItem,
  WorkspaceConflictResolution,
  WorkspaceRevealTarget,
} from '#bridge/local-store/workspace-folder'
import type { WorldAssetDeletionResult } from '#bridge/local-store/worlds'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import type { CanvasSaveResult, VersionedCanvasDocument } from '#schema/records/canvas-document'
import type { DraftAsset, DraftStatus } from '#schema/records/draft-asset'
import type { WorldAssetSelection, WorldPatch } from '#schema/records/new-world-records'
import type { LocalProject } from '#schema/records/project'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { WorldAssetKind, WorldBundle, WorldRecord } from '#schema/records/world'
import type { SaveDialog } from '../../platform/dialogs'
import type { AssetFile } from '../blob-store'
import type { ComposeVideoRequest } from '#schema/canvas/composition/composition-export'

export type FolderOperation = 'select' | 'scan' | 'recover'

/** The folder in which projects and worlds are mirrored as files, with its recycle bin. */
export interface LocalWorkspaceService {
  getState(): LocalWorkspaceState
  subscribe(listener: (state: LocalWorkspaceState) => void): () => void
  /** The listener is called when a change of content is refused because no folder takes it. */
  onWriteRequired(listener: () => void): () => void
  hasActiveFolder(): boolean
  selectRoot(folderPath: string): Promise<LocalWorkspaceState>
  rescan(): Promise<LocalWorkspaceState>
  resolveConflict(resolution: WorkspaceConflictResolution): Promise<LocalWorkspaceState>
  /** What the interface is told of a failure: an error whose whole message is a code in square brackets. */
  toPublicError(error: unknown, operation: FolderOperation): Error
  /** Runs the work behind what is being written to the folder. Fails when the account or the folder has changed meanwhile. */
  runContentPersistence<Result>(work: () => Promise<Result>): Promise<Result>

  renameProject(projectId: string, name: string): Promise<LocalProject>
  updateWorld(worldId: string, patch: WorldPatch): Promise<WorldRecord>
  saveCanvasDocument(projectId: string, document: JsonRecord, options?: CanvasSaveOptions): Promise<void>
  saveCanvasDocumentIfRevision(
    projectId: string,
    document: JsonRecord,
    expectedRevision: number,
    options?: CanvasSaveOptions,
  ): Promise<CanvasSaveResult>
  /** As `CanvasDocuments` does it, with what that removes from the stored canvas in the recycle bin. */
  mergeCanvasDocument(
    projectId: string,
    document: CanvasDocument,
    base: CanvasDocument | null,
    options?: CanvasSaveOptions,
  ): Promise<VersionedCanvasDocument>
  updateDraftAsset(draftAssetId: string, patch: { label?: string | null; status?: DraftStatus }): Promise<DraftAsset>

  moveProjectToRecycleBin(projectId: string): Promise<RecycleBinItem>
  moveWorldToRecycleBin(worldId: string): Promise<RecycleBinItem>
  deleteWorldAsset(kind: WorldAssetKind, entityId: string): Promise<void>
  deleteWorldAssets(deletion: { worldId: string; assets: WorldAssetSelection[] }): Promise<WorldAssetDeletionResult>
  undoWorldAssetDeletion(undoToken: string): Promise<WorldBundle>
  listRecycleBinItems(): Promise<RecycleBinItem[]>
  restoreRecycleBinItems(itemIds: string[]): Promise<RecycleBinBatchResult>
  removeRecycleBinItems(itemIds: string[], skipSystemTrash: boolean): Promise<RecycleBinBatchResult>
  revealRecycleBinItem(itemId: string): Promise<void>
  revealWorkspacePath(target: WorkspaceRevealTarget): Promise<void>
  revealRecoveryDirectory(): Promise<void>
}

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
  composeStoredVideo(composition: ComposeVideoRequest, exportPath?: string): Promise<StoredAsset & { exportPath?: string }>
}

/** Fails with an error that has a `code` of `NovelDocumentErrorCode`. */
export type ParseNovelDocument = (filePath: string) => Promise<NovelDocument>
