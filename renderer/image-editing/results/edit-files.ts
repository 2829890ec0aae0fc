import type { ImageSize } from '#schema/generation/image-edit-layout'
import type { JsonRecord } from '#schema/record-reading'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { LocalStore } from '../../library/local-store'
import { blobToDataUrl } from '../../workbench/clipboard/clipboard-image'

export type EditFileStore = Pick<LocalStore, 'storeGeneratedAsset'>

export interface EditFile {
  png: Blob
  size: ImageSize
  fileName: string
  generationSource: JsonRecord
}

/** A mask, an input or a result. */
export async function storeEditFile(store: EditFileStore, { png, size, fileName, generationSource }: EditFile): Promise<StoredAsset> {
  const dataUrl = await blobToDataUrl(png)
  const { width, height } = size
  return store.storeGeneratedAsset({ kind: 'canvas_image_edit', mimeType: 'image/png', dataUrl, fileName, width, height, generationSource })
}
