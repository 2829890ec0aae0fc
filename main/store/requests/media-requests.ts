import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { exportFileName } from '#schema/package-file-name'
import { answer, type Handlers } from '../../platform/bridge'
import type { AppWindow } from '../../platform/windows/app-window'
import type { AssetFile, BlobStore } from '../blobs/blob-store'
import { requireString } from './argument-readers'
import type { FileDialogs } from './file-dialogs'
import {
  composeVideoInput,
  exportMediaFileInput,
  exportMediaPackageInput,
  extractVideoFrameInput,
  extractVideoLastFrameInput,
  extractVideoPosterFrameInput,
  videoPreviewInput,
} from './media-inputs'
import { byId, byInput } from './request-forms'
import type { MediaTools } from './services'

const FILM_FILES = { name: { en: 'MP4 Video', zh: 'MP4 视频', ja: 'MP4 動画' }, extensions: ['mp4'] }

export function mediaRequests(blobs: BlobStore, dialogs: FileDialogs, media: MediaTools): Handlers<'localStore'> {
  /** The films that are being made, and how to stop each. */
  const compositions = new Map<string, AbortController>()

  return {
    extractVideoLastFrame: byInput(extractVideoLastFrameInput, (video) => media.extractStoredVideoTailFrame(video)),
    extractVideoPosterFrame: byInput(extractVideoPosterFrameInput, (video) => media.extractStoredVideoPosterFrame(video)),
    getVideoPreview: byInput(videoPreviewInput, (video) => media.getStoredVideoPreview(video)),
    getVideoFrameMetadata: byInput(extractVideoPosterFrameInput, (video) => media.getStoredVideoFrameMetadata(video)),
    extractVideoFrame: byInput(extractVideoFrameInput, (frame) => media.extractStoredVideoFrame(frame)),

    exportMediaFile: byInput(exportMediaFileInput, (request, sender) =>
      media.exportStoredMediaFile(request, requireAssetFile(request.blobHash), (proposal) =>
        // The name alone stands for a file in the downloads folder.
        dialogs.chooseDestination(sender, { ...proposal, defaultPath: basename(proposal.defaultPath) }),
      ),
    ),
    exportMediaPackage: byInput(exportMediaPackageInput, (request, sender) => {
      const files = request.items.map(({ blobHash }) => requireAssetFile(blobHash))
      return media.exportStoredMediaPackage(request, files, (proposal) => dialogs.chooseDestination(sender, proposal))
    }),
    composeVideo: answer(
      (composition, exportId = randomUUID()) => [composeVideoInput(composition), requireString(exportId, 'Export id')],
      async (composition, exportId, sender) => {
        const defaultPath = exportFileName(composition.fileName ?? '', '.mp4', 'TovanStudio Video')
        const canceling = new AbortController()
        const { signal } = canceling
        const stopListening = whenPageGoes(sender.window, () => canceling.abort())
        compositions.set(exportId, canceling)
        try {
          const filePath = await dialogs.chooseDestination(sender, { defaultPath, filters: [FILM_FILES] })
          if (filePath === null || signal.aborted) return null
          const onProgress = (share: number) => sender.send('localStore.onVideoCompositionProgress', { exportId, share })
          return { ...(await media.composeStoredVideo(composition, filePath, { signal, onProgress })), exportPath: filePath }
        } catch (error) {
          if (signal.aborted) return null
          throw error
        } finally {
          compositions.delete(exportId)
          stopListening()
        }
      },
    ),
    cancelVideoComposition: byId('Export id', (exportId) => compositions.get(exportId)?.abort()),
  }

  function requireAssetFile(blobHash: string): AssetFile {
    const file = blobs.getAssetFile(blobHash)
    if (!file) throw new Error(`Asset ${blobHash} was not found.`)
    return file
  }
}

/** Nobody would learn of the outcome, and the next page may start the same work again. Answers how to stop listening. */
function whenPageGoes(window: AppWindow, listener: () => void): () => void {
  const stops = (['page-gone', 'navigated', 'closed'] as const).map((event) => window.on(event, listener))
  return () => stops.forEach((stop) => stop())
}
