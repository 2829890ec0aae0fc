import { basename } from 'node:path'
import { exportFileName } from '#schema/package-file-name'
import type { Handlers } from '../../platform/bridge'
import type { AssetFile, BlobStore } from '../blob-store'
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
import { byInput } from './request-forms'
import type { MediaTools } from './services'

export function mediaRequests(blobs: BlobStore, dialogs: FileDialogs, media: MediaTools): Handlers<'localStore'> {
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
    composeVideo: byInput(composeVideoInput, async (composition, sender) => {
      const defaultPath = exportFileName(composition.fileName ?? '', '.mp4', 'TovanStudio Video')
      const filePath = await dialogs.chooseDestination(sender, { defaultPath, filters: [{ name: 'MP4 Video', extensions: ['mp4'] }] })
      return filePath === null ? null : { ...(await media.composeStoredVideo(composition, filePath)), exportPath: filePath }
    }),
  }

  function requireAssetFile(blobHash: string): AssetFile {
    const file = blobs.getAssetFile(blobHash)
    if (!file) throw new Error(`Asset ${blobHash} was not found.`)
    return file
  }
}
