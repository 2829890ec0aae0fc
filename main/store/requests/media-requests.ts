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

/** A build may have some of the tools only. Requests that need another one stay without an answer. */
export function mediaRequests(blobs: BlobStore, dialogs: FileDialogs, tools: Partial<MediaTools>): Handlers<'localStore'> {
  const media = tools as MediaTools
  const requests: { [Tool in keyof MediaTools]?: Handlers<'localStore'> } = {
    extractStoredVideoTailFrame: {
      extractVideoLastFrame: byInput(extractVideoLastFrameInput, (video) => media.extractStoredVideoTailFrame(video)),
    },
    extractStoredVideoPosterFrame: {
      extractVideoPosterFrame: byInput(extractVideoPosterFrameInput, (video) => media.extractStoredVideoPosterFrame(video)),
    },
    getStoredVideoPreview: { getVideoPreview: byInput(videoPreviewInput, (video) => media.getStoredVideoPreview(video)) },
    getStoredVideoFrameMetadata: {
      getVideoFrameMetadata: byInput(extractVideoPosterFrameInput, (video) => media.getStoredVideoFrameMetadata(video)),
    },
    extractStoredVideoFrame: { extractVideoFrame: byInput(extractVideoFrameInput, (frame) => media.extractStoredVideoFrame(frame)) },

    exportStoredMediaFile: {
      exportMediaFile: byInput(exportMediaFileInput, (request, sender) =>
        media.exportStoredMediaFile(request, requireAssetFile(request.blobHash), (proposal) =>
          // The name alone stands for a file in the downloads folder.
          dialogs.chooseDestination(sender, { ...proposal, defaultPath: basename(proposal.defaultPath) }),
        ),
      ),
    },
    exportStoredMediaPackage: {
      exportMediaPackage: byInput(exportMediaPackageInput, (request, sender) => {
        const files = request.items.map(({ blobHash }) => requireAssetFile(blobHash))
        return media.exportStoredMediaPackage(request, files, (proposal) => dialogs.chooseDestination(sender, proposal))
      }),
    },
    composeStoredVideo: {
      composeVideo: byInput(composeVideoInput, async (composition, sender) => {
        const defaultPath = exportFileName(composition.fileName ?? '', '.mp4', 'TovanStudio Video')
        const filePath = await dialogs.chooseDestination(sender, {
          defaultPath,
          filters: [{ name: 'MP4 Video', extensions: ['mp4'] }],
        })
        return filePath === null ? null : { ...(await media.composeStoredVideo(composition, filePath)), exportPath: filePath }
      }),
    },
  }
  const answered = Object.entries(requests).filter(([tool]) => tool in tools)
  return Object.assign({}, ...answered.map(([, handlers]) => handlers)) as Handlers<'localStore'>

  function requireAssetFile(blobHash: string): AssetFile {
    const file = blobs.getAssetFile(blobHash)
    if (!file) throw new Error(`Asset ${blobHash} was not found.`)
    return file
  }
}
