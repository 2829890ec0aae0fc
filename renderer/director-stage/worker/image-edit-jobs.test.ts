/*
 * Checks the image edit jobs on tiny generated pictures, in a real canvas. One table lists what
 * has to be refused and with which message; the other tests feed what `prepareImageEdit` makes
 * into `inspectImageEdit`, and check when a result is handed back for storing.
 */
import { expect, test } from 'vitest'
import type { DesktopRenderJob } from '#bridge/render-jobs'
import { inspectImageEdit, normalizeImageEdit, prepareImageEdit } from './image-edit-jobs'

/** White, but for its first pixel. */
function image(width: number, height: number, first = [255, 255, 255, 255]) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const pixels = new ImageData(width, height)
  // White and opaque everywhere, then the first four bytes are overwritten with the given red,
  // green, blue and alpha.
  pixels.data.fill(255).set(first)
  canvas.getContext('2d')!.putImageData(pixels, 0, 0)
  return canvas.toDataURL()
}

/**
 * All white, so it serves as the picture and also as a mask with nothing to edit.
 */
const source = image(10, 10)
const inspect = (mask: string | undefined, input = source) => inspectImageEdit({ kind: 'inspect_image_edit', source, input, mask })
const prepare = (job: Omit<DesktopRenderJob<'prepare_image_edit'>, 'kind' | 'dataUrl'>) =>
  prepareImageEdit({ kind: 'prepare_image_edit', dataUrl: source, ...job })
/**
 * Reaches exactly to the right edge, 6 + 4 = 10, which is still allowed; moved to x = 7 it ends at
 * 11 and is refused.
 */
const region = { x: 6, y: 0, width: 4, height: 5 }

/**
 * Each `run` is a function, so its promise is made inside its own test and no rejection goes
 * unhandled. The mask cases differ from a valid one in a single respect, such as an alpha of 254,
 * and the wide image is one pixel over the longest side.
 */
const refusals = [
  { name: 'a grey pixel', run: () => inspect(image(10, 10, [128, 128, 128, 255])), message: 'opaque binary' },
  { name: 'a pixel that is not quite opaque', run: () => inspect(image(10, 10, [0, 0, 0, 254])), message: 'opaque binary' },
  { name: 'a white mask', run: () => inspect(source), message: 'no editable pixels' },
  { name: 'a narrower mask', run: () => inspect(image(9, 10)), message: 'dimensions must match' },
  { name: 'too wide an image', run: () => inspect(undefined, image(8193, 1)), message: 'exceeds the edit pixel budget' },
  {
    name: 'an outpaint without a ratio',
    run: () => prepare({ operation: 'outpaint', aspectRatio: 'auto' }),
    message: 'explicit aspectRatio',
  },
  { name: 'two crops', run: () => prepare({ operation: 'crop', regions: [region, region] }), message: 'exactly one' },
  {
    name: 'a region over the edge',
    run: () => prepare({ operation: 'mask', regions: [{ ...region, x: 7 }] }),
    message: 'outside the source',
  },
]
for (const { name, run, message } of refusals) test(`refuses ${name}`, () => expect(run()).rejects.toThrow(message))

test('what is prepared passes the inspection', async () => {
  const { outputs } = await prepare({ operation: 'outpaint', aspectRatio: '16:9' })
  // A height of 10 at 16:9 needs a width of 17.8, which becomes 18. The mask has to have that size
  // too, not the size of the source.
  expect(await inspect(outputs.mask!.dataUrl, outputs.input!.dataUrl)).toMatchObject({ sourceWidth: 10, outputWidth: 18, outputHeight: 10 })
  // The same region twice is fine for a mask, where it is painted black again, though a crop
  // refuses it.
  const { mask } = (await prepare({ operation: 'mask', regions: [region, region] })).outputs
  expect(await inspect(mask!.dataUrl)).toMatchObject({ outputWidth: 10 })
  const crop = (await prepare({ operation: 'crop', regions: [region] })).outputs.image
  // Without a mask the input may differ in size from the source, as a crop does.
  expect(await inspect(undefined, crop!.dataUrl)).toMatchObject({ outputWidth: 4, outputHeight: 5 })
})

test('a result is handed back for storing only when it had to be converted', async () => {
  const edit = {
    ...{ source: 'canvas_image_editor', operation: 'localEdit', userPrompt: '', generationRunId: 'run' },
    ...{ sourceBlobHash: 'a', inputBlobHash: 'a', maskBlobHash: 'b', sourceWindowId: 'node', sourceWindowTitle: 'Image' },
    ...{ sourceWidth: 10, sourceHeight: 10, outputWidth: 10, outputHeight: 10 },
  }
  const stored = {
    blobHash: 'c',
    kind: 'image',
    mimeType: 'image/png',
    sizeBytes: 1,
    fileName: '',
    filePath: '',
    previewUrl: null,
    createdAt: '',
  }
  // Just the picture varies between the two calls: the edit expects 10 × 10 in both.
  const normalize = (imageUrl: string) =>
    normalizeImageEdit({
      kind: 'normalize_image_edit',
      source: edit,
      asset: { ...stored, provider: 'kie', model: 'edit', prompt: '', generationSource: {}, imageUrl },
    })
  // The size and format already fit, so the store is never called. The 20 × 30 picture below has
  // to be converted and comes back as an input of width 10.
  expect(await normalize(source)).toMatchObject({ storedInput: null, width: 10, height: 10 })
  expect(await normalize(image(20, 30))).toMatchObject({ storedInput: { kind: 'canvas_image_edit', width: 10 }, width: 10, height: 10 })
})
