import type { ImageSize } from '#schema/generation/image-edit-layout'
import type { JsonRecord } from '#schema/record-reading'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { LocalStore } from '../../library/local-store'
import { blobToDataUrl } from '../../workbench/clipboard/clipboard-image'

export type EditFileStore = Pick<LocalStore, 'storeGeneratedAsset'>

export interface EditFile {
  /** A PNG, or the JPEG of a photo that goes to a model. */
  image: Blob
  size: ImageSize
  fileName: string
  generationSource: JsonRecord
}

/** A mask, an input or a result. */
export async function storeEditFile(store: EditFileStore, { image, size, fileName, generationSource }: EditFile): Promise<StoredAsset> {
  const dataUrl = await blobToDataUrl(image)
  const { width, height } = size
  return store.storeGeneratedAsset({ kind: 'canvas_image_edit', mimeType: image.type, dataUrl, fileName, width, height, generationSource })
}
