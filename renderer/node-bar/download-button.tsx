/*
 * Decides what file a canvas node can offer for download and draws the button that fetches it.
 * `findMediaToDownload` turns the node's type and data into a description of the media, or
 * undefined when no button belongs there. `DownloadButton` takes that description, adds the file
 * name on click and hands both to the download hook. A description without a source is valid and
 * leads to a disabled button.
 */
import { Download } from 'lucide-react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import {
  imageAddress,
  importedOriginalOf,
  resolveVisibleWorldAssetImageSource,
  visibleImageGenerationUrl,
} from '#schema/canvas/visible-images'
import { toText } from '#schema/record-reading'
import { useI18n } from '../foundation/texts/i18n'
import { NodeBarButton } from '../generation-controls'
import type { MediaDownload } from '../library/asset-files/download-media'
import { useMediaDownload } from '../library/asset-files/use-media-download'
import { getVideoUrl } from '../nodes/media/node-media'

/**
 * The file name is left out because it comes from the node's title, which only the caller of
 * DownloadButton knows.
 */
type NodeMedia = Omit<MediaDownload, 'fileName'>

/** Undefined for a node that has no media by its nature; it names no source while there is none yet. */
export function findMediaToDownload({ type, data }: Pick<CanvasWindow, 'type' | 'data'>): NodeMedia | undefined {
  switch (type) {
    case 'image-generation':
    case 'storyboard-guide-board': {
      // The stored hash counts only while the node shows an image. If the address is null,
      // `blobHash` is null too even when `data.imageBlobHash` is set, so the button stays
      // disabled.
      const sourceUrl = visibleImageGenerationUrl(data)
      return { kind: 'image', sourceUrl, blobHash: sourceUrl && toText(data.imageBlobHash), originalBlobHash: importedOriginalOf(data) }
    }
    case 'video-generation':
      return { kind: 'video', blobHash: toText(data.videoBlobHash), sourceUrl: getVideoUrl(data) ?? null }
    case 'composition':
      // A composition has no address to fall back on: without a stored result there is nothing to
      // download. The same holds for audio below.
      return { kind: 'video', blobHash: toText(data.resultBlobHash) }
    case 'audio':
      return { kind: 'audio', blobHash: toText(data.audioBlobHash) }
    case 'world-asset': {
      const image = resolveVisibleWorldAssetImageSource(data)
      const sourceUrl = imageAddress(image)
      // Unlike the cases above, an asset without an image address gives undefined, so its button
      // is absent and not merely disabled.
      return sourceUrl ? { kind: 'image', blobHash: image.blobHash, sourceUrl } : undefined
    }
    default:
      return undefined
  }
}

export function DownloadButton({ media, fileName }: { media: NodeMedia; fileName: string }) {
  const { t } = useI18n()
  const { isDownloading, download } = useMediaDownload()
  // Either source is enough. Null, undefined and the empty string all count as none, and
  // `originalBlobHash` alone does not enable the button.
  const canDownload = Boolean(media.blobHash || media.sourceUrl)
  return (
    <NodeBarButton
      iconOnly
      icon={<Download />}
      label={t(canDownload ? 'canvas.nodeTopBar.download' : 'canvas.nodeTopBar.downloadUnavailable')}
      loading={isDownloading}
      disabled={!canDownload}
      onClick={() => void download({ ...media, fileName })}
    />
  )
}
