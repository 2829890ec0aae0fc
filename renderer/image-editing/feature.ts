import { storeRequest } from '../library/local-store'
import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { imageEditResultSlot } from '../workbench/features/image-edit-slot'
import { EditDialogs } from './edit-dialogs'
import { normalizeImageEditResult } from './results/normalize-edit-result'

const store = { storeGeneratedAsset: storeRequest('storeGeneratedAsset') }

export const imageEditingFeature: CanvasFeature = {
  Layer: EditDialogs,
  fills: [imageEditResultSlot.fill(() => (image, edit) => normalizeImageEditResult(store, image, edit))],
}
