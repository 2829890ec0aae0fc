import type { MediaPackageExport } from '#bridge/local-store/media'
import type { CanvasGroup, CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { importedOriginalOf } from '#schema/canvas/visible-images'
import { toText } from '#schema/record-reading'

/** The images and videos of a group, for one download. */
export function collectGroupMediaPackageItems(
  group: Pick<CanvasGroup, 'windowIds'> | undefined,
  windows: readonly CanvasWindow[],
): MediaPackageExport['items'] {
  const byId = indexWindows(windows)
  return (group?.windowIds ?? []).flatMap((id) => {
    const window = byId.get(id)
    const kind = window?.type === 'image-generation' ? 'image' : window?.type === 'video-generation' ? 'video' : undefined
    const blobHash = kind && toText(window?.data[`${kind}BlobHash`])
    if (!window || !blobHash) return []
    const originalBlobHash = kind === 'image' ? importedOriginalOf(window.data) : undefined
    return [{ blobHash, kind, fileName: window.title, ...(originalBlobHash && { originalBlobHash }) }]
  })
}
