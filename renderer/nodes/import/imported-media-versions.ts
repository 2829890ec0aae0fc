/*
 * Builds version records from imported media and upserts them into the store. For a node that
 * already shows its file, the record is made from the node's data and the media's facts, then
 * saved, after the original image if the media carries one. Failures aren't caught here, so they
 * reach the caller.
 */
import type { ImportedCanvasMedia } from '#bridge/local-store/files'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { toRecord, toText } from '#schema/record-reading'
import type { CanvasMediaVersionInput, LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { LocalStore } from '../../library/local-store'
import type { CanvasMediaKind } from '../../workbench/node-types/module-definition'

interface ImportedMedia
  extends Pick<ImportedCanvasMedia, 'blobHash' | 'mimeType' | 'sizeBytes' | 'width' | 'height' | 'durationSeconds' | 'createdAt'> {
  /**
   * When it is missing or empty, the snapshot has no assetFilePath at all.
   */
  filePath?: string
}

/** What a node shows that a file was brought into, for the node's history of media. */
export function createUploadedMediaVersion(
  projectId: string,
  { id, data }: Pick<CanvasWindow, 'id' | 'data'>,
  mediaKind: 'image' | 'video',
  { blobHash, mimeType, sizeBytes, width, height, durationSeconds, createdAt, filePath }: ImportedMedia,
): CanvasMediaVersionInput {
  // Ratio and source come from the node's data, so the node must hold the new media already.
  // Without a ratio, '16:9' is recorded.
  return {
    ...{ projectId, windowId: id, mediaKind, source: 'uploaded' },
    ...{ blobHash, mimeType, sizeBytes, width, height, durationSeconds, createdAt },
    generationRunId: null,
    generationTaskId: null,
    generationSnapshot: {
      renderedAspectRatioId: toText(data.renderedAspectRatioId) || '16:9',
      completedAt: createdAt,
      ...(filePath && { assetFilePath: filePath }),
      generationSource: toRecord(data.generationSource),
    },
  }
}

/** The last one is the one that the node shows, so an image that the store made smaller comes after the image as it was. */
export async function persistImportedMediaHistory(
  store: Pick<LocalStore, 'upsertCanvasMediaVersion'>,
  version: CanvasMediaVersionInput,
  original?: StoredAsset,
): Promise<LocalCanvasMediaVersion> {
  // Awaited before the second save, which is not tried if this one fails. An original of 8000 by
  // 6000 shown at 4000 by 3000 gives two records with separate hashes and sizes, but the same node
  // and kind.
  if (original) {
    const { blobHash, mimeType, sizeBytes, width = null, height = null, createdAt, filePath, fileName } = original
    await store.upsertCanvasMediaVersion({
      ...version,
      ...{ blobHash, mimeType, sizeBytes, width, height, createdAt },
      generationSnapshot: {
        ...version.generationSnapshot,
        completedAt: createdAt,
        assetFilePath: filePath,
        generationSource: { source: 'canvas_import_original', originalFileName: fileName },
      },
    })
  }
  return store.upsertCanvasMediaVersion(version)
}

/** Sounds have no history. */
export async function recordImportedMedia(
  store: Pick<LocalStore, 'upsertCanvasMediaVersion'>,
  projectId: string,
  window: CanvasWindow,
  kind: CanvasMediaKind,
  media: ImportedCanvasMedia,
): Promise<void> {
  // Also narrows the kind to image or video, the two that a version can have.
  if (kind === 'audio') return
  await persistImportedMediaHistory(store, createUploadedMediaVersion(projectId, window, kind, media), media.originalImage)
}
