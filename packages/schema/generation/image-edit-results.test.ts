import { expect, test } from 'vitest'
import { checkImageEditModel, planImageEditConversion } from './image-edit-results'
import type { ImageEdit } from './image-edits'
import { TOPAZ_IMAGE_MODEL_ID } from './upscale-models'

const source = {
  source: 'canvas_image_editor',
  ...{ sourceBlobHash: 'a', sourceWindowId: 'n', sourceWindowTitle: 'Quay', generationRunId: 'r' },
  ...{ sourceWidth: 1000, sourceHeight: 500 },
} as const
const masked = { inputBlobHash: 'a', maskBlobHash: 'm', userPrompt: '' }
const EDITS = {
  cutOut: { ...source, operation: 'removeBackground' },
  upscale: { ...source, operation: 'upscale', upscaleResolution: '4K' },
  outpaint: { ...source, ...masked, operation: 'outpaint', outputWidth: 1200, outputHeight: 500 },
} satisfies Record<string, ImageEdit>

const image = (format: string, model = 'any') => ({ blobHash: 'b', mimeType: `image/${format}`, model, generationSource: {} })

test.each([
  ['cutOut', 'png', 640, 480, undefined],
  ['cutOut', 'jpeg', 640, 480, { width: 640, height: 480 }],
  ['upscale', 'jpeg', 4096, 2048, undefined],
  ['upscale', 'png', 4000, 2000, { width: 4096, height: 2048 }],
  ['outpaint', 'png', 1200, 500, undefined],
  ['outpaint', 'png', 1024, 1024, { width: 1200, height: 500 }],
] as const)('%s answered as a %s of %i × %i is converted to %o', (edit, format, width, height, expected) => {
  expect(planImageEditConversion(EDITS[edit], image(format), { width, height })?.size).toEqual(expected)
})

test('an exact upscaler may be one pixel off, and no other model may answer for it', () => {
  const plan = (width: number) => planImageEditConversion(EDITS.upscale, image('png', 'professional'), { width, height: 2048 })
  expect(plan(4097)).toBeNull()
  expect(() => plan(4098)).toThrow('[ENHANCEMENT_RESULT_INVALID] Enhancement returned unexpected dimensions.')
  expect(() => checkImageEditModel({ ...EDITS.upscale, upscaleModelId: TOPAZ_IMAGE_MODEL_ID }, image('png'))).toThrow('a different model')
})
