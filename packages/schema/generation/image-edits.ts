import { setFields } from '../production/set-fields'
import { isOneOf, type JsonRecord, readString, toRecord, toText } from '../record-reading'
import type { ImageReference } from './media-requests'

// An image node whose picture is being edited says in its generation source what is to be done.

const CANVAS_IMAGE_UPSCALE_PROMPT =
  'Upscale this image. Restore fine detail and preserve its content, composition, colors, and style exactly.'
const CANVAS_IMAGE_REMOVE_BACKGROUND_PROMPT = 'Remove the background from this image and preserve the foreground subject exactly.'
export const CANVAS_IMAGE_ERASE_PROMPT = [
  'Remove all content inside the mask, including any selected text, lettering, numbers, symbols, people, objects, shadows, and glow.',
  'Fill the area with a natural continuation of the surrounding background.',
  'Do not recreate any removed content. Preserve all content outside the mask.',
].join(' ')
const CANVAS_IMAGE_LOCAL_EDIT_PROMPT_SUFFIX =
  'Apply this change only inside the selected mask. Preserve every pixel outside the mask as closely as possible.'
export const CANVAS_IMAGE_OUTPAINT_PROMPT = [
  'Extend the original image naturally into the selected outer masked area.',
  'Keep the original image region, subject identity, style, lighting, perspective, and scale unchanged.',
].join(' ')

/** Earlier versions left these on edited pictures in place of the prompt. */
export const isEditInstruction = (text: unknown) => text === CANVAS_IMAGE_ERASE_PROMPT || text === CANVAS_IMAGE_OUTPAINT_PROMPT

export const CLOUD_IMAGE_EDIT_MODEL_ID = 'image-edit-1'
export const CLOUD_IMAGE_REMOVE_BACKGROUND_MODEL_ID = 'image-remove-background-1'
const IMAGE_EDIT_MASK_SOURCE_KIND = 'image_edit_mask'

export const IMAGE_EDIT_OPERATIONS = ['crop', 'upscale', 'outpaint', 'localEdit', 'erase', 'removeBackground'] as const
export type ImageEditOperation = (typeof IMAGE_EDIT_OPERATIONS)[number]

export type ImageEditSource = {
  source: 'canvas_image_editor'
  sourceBlobHash: string
  /** What the model gets, where that isn't the source as it is stored. */
  inputBlobHash?: string
  sourceWindowId: string
  sourceWindowTitle: string
  sourceWidth: number
  sourceHeight: number
  generationRunId: string
}

export type CanvasImageUpscaleGenerationSource = ImageEditSource & {
  operation: 'upscale'
  upscaleResolution: '2K' | '4K'
  upscaleModelId?: string
  upscaleFactor?: number
  maxCredits?: number
}

export type CanvasImageRemoveBackgroundGenerationSource = ImageEditSource & { operation: 'removeBackground' }

export type CanvasImageGeneratedEditGenerationSource = ImageEditSource & {
  operation: 'erase' | 'localEdit' | 'outpaint'
  inputBlobHash: string
  /** Black marks the pixels to generate. */
  maskBlobHash: string
  outputWidth: number
  outputHeight: number
  userPrompt: string
  targetAspectRatio?: string
  expansionAlignment?: 'start' | 'center' | 'end'
  sourceOffsetX?: number
  sourceOffsetY?: number
}

export type ImageEdit =
  CanvasImageUpscaleGenerationSource | CanvasImageRemoveBackgroundGenerationSource | CanvasImageGeneratedEditGenerationSource

export const IMAGE_EDIT_TARGET_KINDS = {
  upscale: 'image_upscale',
  removeBackground: 'image_remove_background',
  localEdit: 'image_inpaint',
  erase: 'image_erase',
  outpaint: 'image_outpaint',
} as const

/** The edit that a model is to make. Null for any other source, a crop included. */
export function readImageEdit(generationSource: unknown): ImageEdit | null {
  const record = toRecord(generationSource)
  const common = readEditSource(record)
  const { operation } = record
  if (!common) return null
  if (operation === 'removeBackground') return { ...common, operation }
  return operation === 'upscale' ? readUpscale(common, record) : readGeneratedEdit(common, record)
}

/** The edit that a node's run was ordered as. The source may also tell of an earlier one, whose result the node still shows. */
export function readOrderedImageEdit({ generationSource, generationRunId }: JsonRecord): ImageEdit | null {
  const edit = readImageEdit(generationSource)
  return edit?.generationRunId === generationRunId ? edit : null
}

/** Also for a crop, and for a record that lacks something. */
export function isImageEditSource(generationSource: unknown): boolean {
  const { source, operation } = toRecord(generationSource)
  return source === 'canvas_image_editor' && isOneOf(IMAGE_EDIT_OPERATIONS, operation)
}

/** The node was made for the result of an edit. One that was edited in place goes on as what it was, though earlier versions marked it, too. */
export function isCanvasImageEditDerivedNode({ id, data }: { id: string; data: JsonRecord }): boolean {
  const sourceId = toText(toRecord(data.imageEditDerivation).sourceWindowId)
  return sourceId !== '' && sourceId !== id
}

/** What an image request says for an edit. */
export function describeImageEdit(edit: ImageEdit) {
  const { sourceWindowId, sourceWindowTitle: label } = edit
  const reference = (fields: ImageReference): ImageReference => ({ sourceWindowId, referenceRole: 'reference', label, ...fields })
  const targetKind = IMAGE_EDIT_TARGET_KINDS[edit.operation]
  if (edit.operation === 'upscale' || edit.operation === 'removeBackground') {
    const [prompt, cloudModelId] =
      edit.operation === 'upscale'
        ? [CANVAS_IMAGE_UPSCALE_PROMPT, edit.upscaleModelId]
        : [CANVAS_IMAGE_REMOVE_BACKGROUND_PROMPT, CLOUD_IMAGE_REMOVE_BACKGROUND_MODEL_ID]
    const referenceImages = [reference({ blobHash: edit.inputBlobHash ?? edit.sourceBlobHash })]
    return { targetKind, prompt, cloudModelId, isMasked: false, referenceImages }
  }
  const prompt = {
    erase: CANVAS_IMAGE_ERASE_PROMPT,
    localEdit: `${edit.userPrompt} ${CANVAS_IMAGE_LOCAL_EDIT_PROMPT_SUFFIX}`,
    outpaint: `${CANVAS_IMAGE_OUTPAINT_PROMPT} ${edit.userPrompt}`,
  }[edit.operation].trim()
  const referenceImages = [
    reference({ blobHash: edit.inputBlobHash, sourceKind: 'image_edit_source' }),
    reference({ blobHash: edit.maskBlobHash, sourceKind: IMAGE_EDIT_MASK_SOURCE_KIND, label: `${label} mask` }),
  ]
  return { targetKind, prompt, cloudModelId: CLOUD_IMAGE_EDIT_MODEL_ID, isMasked: true, referenceImages }
}

const isSize = (value: unknown): value is number => typeof value === 'number' && value > 0
const notNegative = (value: unknown) => (typeof value === 'number' && value >= 0 ? value : undefined)

function readEditSource(record: JsonRecord): ImageEditSource | null {
  const { source, sourceWidth, sourceHeight } = record
  const texts = {
    sourceBlobHash: toText(record.sourceBlobHash),
    sourceWindowId: toText(record.sourceWindowId),
    sourceWindowTitle: toText(record.sourceWindowTitle),
    generationRunId: toText(record.generationRunId),
  }
  if (source !== 'canvas_image_editor' || Object.values(texts).includes('') || !isSize(sourceWidth) || !isSize(sourceHeight)) return null
  const inputBlobHash = toText(record.inputBlobHash)
  return { source, ...texts, sourceWidth, sourceHeight, ...(inputBlobHash && { inputBlobHash }) }
}

function readUpscale(common: ImageEditSource, record: JsonRecord): ImageEdit | null {
  const { upscaleResolution } = record
  if (!isOneOf(['2K', '4K'] as const, upscaleResolution)) return null
  return setFields<ImageEdit>({
    ...common,
    operation: 'upscale',
    upscaleResolution,
    upscaleModelId: readString(record, 'upscaleModelId'),
    upscaleFactor: [1, 2, 4].find((factor) => factor === Number(record.upscaleFactor)),
    maxCredits: notNegative(record.maxCredits),
  })
}

function readGeneratedEdit(common: ImageEditSource, record: JsonRecord): ImageEdit | null {
  const { operation, outputWidth, outputHeight, userPrompt, expansionAlignment } = record
  const { inputBlobHash } = common
  const maskBlobHash = toText(record.maskBlobHash)
  if (!isOneOf(['erase', 'localEdit', 'outpaint'] as const, operation) || !inputBlobHash || !maskBlobHash) return null
  if (!isSize(outputWidth) || !isSize(outputHeight) || typeof userPrompt !== 'string') return null
  return setFields<ImageEdit>({
    ...{ ...common, operation, inputBlobHash, maskBlobHash, outputWidth, outputHeight, userPrompt },
    targetAspectRatio: readString(record, 'targetAspectRatio'),
    expansionAlignment: isOneOf(['start', 'center', 'end'] as const, expansionAlignment) ? expansionAlignment : undefined,
    sourceOffsetX: notNegative(record.sourceOffsetX),
    sourceOffsetY: notNegative(record.sourceOffsetY),
  })
}
