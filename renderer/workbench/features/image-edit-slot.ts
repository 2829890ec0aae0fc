import type { ImageEdit } from '#schema/generation/image-edits'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { createSlot } from './slot'

/** Checks what a model made of an edit, brings it into the wanted size and format, and answers it with its width and height. */
export const imageEditResultSlot = createSlot<(image: GeneratedImageAsset, edit: ImageEdit) => Promise<GeneratedImageAsset>>()
