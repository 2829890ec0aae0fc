/*
 * Lets an agent check an image edit, submit it as a paid task, and make the mask, outpaint canvas
 * or crop that such an edit may need. The check and the submission both build the edit with
 * prepareMcpImageEdit, but only the submission queues it. The making of masks and crops runs apart
 * from both: it renders, stores each picture as an asset and answers hashes, which the caller
 * carries into the next call. No state is held here between calls.
 */
import { z } from 'zod'
import { IMAGE_ASPECT_RATIO_IDS } from '#schema/generation/media-aspect-ratios'
import { freezeLocalOperationAccess } from '../../media'
import { summarizeTask } from '../generation/awaited-tasks'
import {
  assertEditTargetIsFree,
  MAX_EDIT_IMAGE_BYTES,
  prepareMcpImageEdit,
  readImageDataUrl,
  withUprightInput,
} from '../generation/image-edits'
import { imageGeneration } from '../generation/image-generation'
import { imageEditRequest } from '../generation/request-schemas'
import { enqueue } from '../generation/shown-run'
import { submitIdempotently } from '../generation/submit-idempotently'
import { blobHash, operationId } from '../input-fragments'
import { findMedia } from '../lookups'
import { defineTool } from '../tool'
import { findShownMedia } from './media-tools'

/**
 * Checked without knowing the source's size: x 900 with width 200 passes here even for a picture
 * 1000 pixels wide.
 */
const region = z.object({ x: z.int().min(0), y: z.int().min(0), width: z.int().positive(), height: z.int().positive() })

export const imageEditTools = {
  preview_image_edit: defineTool({
    description: 'Check an image edit as submit_image_edit would. Stores and spends nothing.',
    input: imageEditRequest.shape,
    // The flag comes after the spread, so it is false whatever the preparation answers.
    run: async (request, services) => ({ ...(await prepareMcpImageEdit(services, request)), submitted: false }),
  }),
  submit_image_edit: defineTool({
    description:
      'Edit a stored image of at most 32 MiB: localEdit or erase (with a mask), outpaint (with the input and mask from prepare_image_edit), removeBackground or upscale. The result lands on a canvas node. Spends money, but never twice for one operationId. Answers at once with a task, which get_generation_tasks waits for.',
    input: { ...imageEditRequest.shape, operationId },
    async run(request, services) {
      const { localStore: store } = services
      // Read before anything is queued, while the node still shows what the edit is to replace.
      const replaced = findShownMedia(store, request)
      // The callback queues a list of one, hence the first task is taken.
      const [task] = await submitIdempotently(store, 'submit_image_edit', request, async (assertActor) => {
        const prepared = await prepareMcpImageEdit(services, await withUprightInput(store, request))
        // Stands after the awaits and before enqueue, so that a throw here leaves nothing queued.
        assertActor()
        // Another run may have taken the node while the pictures were inspected.
        assertEditTargetIsFree(store, request)
        return enqueue(services, [imageGeneration(services, prepared)])
      })
      // A repeated call may get a task that has already moved on. The node may then show the
      // result itself, so what was read above is told only for a task still queued.
      return task && { ...summarizeTask(task), replaced: task.status === 'queued' ? replaced : undefined }
    },
  }),
  prepare_image_edit: defineTool({
    description:
      "Make at no cost a mask from rectangles (black is edited), an outpaint canvas with its mask, or a crop. Pass inputBlobHash and maskBlobHash to submit_image_edit, or a crop's imageBlobHash to replace_canvas_media.",
    input: {
      sourceBlobHash: blobHash,
      operation: z.enum(['mask', 'outpaint', 'crop']),
      regions: z.array(region).min(1).max(100).optional().describe('In pixels of the source. Exactly one for a crop.'),
      aspectRatio: z.enum(IMAGE_ASPECT_RATIO_IDS).optional().describe('For outpaint; not "auto".'),
      alignment: z.enum(['center', 'start', 'end']).default('center'),
    },
    async run({ sourceBlobHash, ...job }, { localStore: store, renderWorker }) {
      // Taken before the first await, to be held against the state at each storing below.
      const assertAccess = freezeLocalOperationAccess(store)
      const source = findMedia(store, sourceBlobHash, 'image')
      if (!source) throw new Error('Source image is not accessible.')
      // Judged by the record's size, before the whole file is read into a data URL.
      if (source.sizeBytes > MAX_EDIT_IMAGE_BYTES) throw new Error('Source image exceeds the 32 MiB edit limit.')
      const dataUrl = await readImageDataUrl(store, sourceBlobHash)
      const { outputs, width, height } = await renderWorker.runDesktopRenderJob({ kind: 'prepare_image_edit', ...job, dataUrl })
      const hashes: Record<string, string> = {}
      for (const [role, picture] of Object.entries(outputs)) {
        // Asked for each picture anew, since the render and every earlier storing have awaited in
        // between.
        assertAccess()
        const generationSource = { source: 'mcp_image_edit_workspace', sourceBlobHash, operation: job.operation, role }
        const stored = await store.assets.storeGeneratedAsset({
          ...picture,
          kind: 'image',
          mimeType: 'image/png',
          fileName: `${role}.png`,
          generationSource,
        })
        // An output with the role "mask" is answered as maskBlobHash, one with the role "input" as
        // inputBlobHash.
        hashes[`${role}BlobHash`] = stored.blobHash
      }
      return { ...hashes, width, height, sourceBlobHash }
    },
  }),
}
