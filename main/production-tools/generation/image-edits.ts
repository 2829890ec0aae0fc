/*
 * Turns an image-edit tool request into a generation request, and later brings the generated
 * picture into its final form. Preparation runs the checks that need only the store first, then
 * has the render worker measure the pictures, and builds the request from those sizes. The
 * generation source written there carries a flag and the edit's details; normalization reads that
 * same record to recognise an edit and to tell the worker what to produce. Pictures are named by
 * blob hash throughout and become data URLs only for the worker.
 */
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { getEnlargingResolutions, type UpscaleResolution } from '#schema/generation/image-edit-layout'
import { describeImageEdit, type ImageEdit } from '#schema/generation/image-edits'
import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { LEGACY_IMAGE_UPSCALE_MODEL_ID } from '#schema/generation/upscale-models'
import { freezeLocalOperationAccess } from '../../media'
import { type LocalStore, storeGeneratedAssetInput } from '../../store'
import { resolveMcpImageCanvasTarget } from '../canvas/image-target'
import { findWindow, requireCanvas } from '../canvas/project-canvas'
import { assertNotBusy } from '../canvas/task-node'
import { findMedia } from '../lookups'
import type { ProductionServices } from '../production-services'
import { freezeGenerationMode } from './model-choice'
import type { PreparedImageGeneration } from './prepare-image'
import type { ImageEditToolRequest } from './request-schemas'

/** Pictures travel to the render worker as text. */
export const MAX_EDIT_IMAGE_BYTES = 32 * 1024 * 1024

/** Checks the edit and its pictures, and builds the request that the editor would. It stores nothing and spends nothing. */
export async function prepareMcpImageEdit(services: ProductionServices, request: ImageEditToolRequest): Promise<PreparedImageGeneration> {
  const { localStore: store, capabilityService } = services
  // The defaults serve only the edit built below. The assertions get the untouched request,
  // because they must tell an omitted input or mask from a given one.
  const { projectId, operation, sourceBlobHash, inputBlobHash = sourceBlobHash, maskBlobHash = '', aspectRatio, localProvider } = request
  const { workspaceId } = store.requireProject(projectId)
  assertEditIsWhole(store, request)
  assertEditTargetIsFree(store, request)
  const generationMode = freezeGenerationMode(capabilityService, request.generationMode)
  store.resolveGenerationOwnership(workspaceId, generationMode === 'cloud' ? 'cloud_account' : 'local_byok')
  const canvasTarget = resolveMcpImageCanvasTarget(store, request)

  const sizes = await inspectPictures(services, request)
  // An omitted resolution means 2K. For an upscale, assertEditIsWhole has already refused anything
  // but 2K and 4K; other operations never use this value.
  const upscaleResolution = request.resolution === '4K' ? '4K' : '2K'
  if (operation === 'upscale') assertUpscaleEnlarges(sizes, upscaleResolution)

  // One id goes into both the edit, as generationRunId, and the request, as runId, so the two
  // records can be matched.
  const runId = randomUUID()
  const shared = {
    source: 'canvas_image_editor' as const,
    ...{ sourceBlobHash, inputBlobHash, userPrompt: request.prompt.trim(), generationRunId: runId },
    ...sizes,
    sourceWindowId: canvasTarget?.windowId ?? 'mcp-image-source',
    sourceWindowTitle: 'Image edit',
  }
  const upscaleModelId = generationMode === 'cloud' ? LEGACY_IMAGE_UPSCALE_MODEL_ID : undefined
  let edit: ImageEdit
  // Only masked operations carry maskBlobHash, and assertEditIsWhole has made sure by now that
  // theirs is not empty.
  if (operation === 'upscale') edit = { ...shared, operation, upscaleResolution, upscaleModelId }
  else edit = operation === 'removeBackground' ? { ...shared, operation } : { ...shared, operation, maskBlobHash }
  const { prompt, targetKind, cloudModelId, referenceImages } = describeImageEdit(edit)
  // An upscale without a resolution is sent as 2K, while other operations keep what was asked,
  // even undefined. normalizeMcpImageEditResult tests mcpImageEdit, so without that flag the
  // result would be returned as generated.
  const input: ImageGenerationRequest = {
    ...{ prompt, targetKind, cloudModelId, referenceImages, workspaceId, generationMode, runId, aspectRatio, localProvider },
    resolution: operation === 'upscale' ? upscaleResolution : request.resolution,
    generationSource: { ...edit, mcpImageEdit: true, projectId, targetKind },
  }
  return { input, canvasTarget }
}

/** Providers ignore a photo's rotation tag: they would refuse the size of a mask, or answer a picture that lies on its side. */
export async function withUprightInput(store: LocalStore, request: ImageEditToolRequest): Promise<ImageEditToolRequest> {
  // A given input is left alone: only the source picture is turned here, and only when it is a
  // JPEG.
  const file = request.inputBlobHash ? undefined : findMedia(store, request.sourceBlobHash, 'image')
  if (file?.mimeType !== 'image/jpeg') return request
  const { default: sharp } = await import('sharp')
  // By its path, it would keep the file open, and Windows lets nobody move such a one.
  const photo = sharp(await readFile(file.filePath))
  // A photo without the tag counts as orientation 1, which is already upright, and needs no copy.
  const { orientation = 1 } = await photo.metadata()
  if (orientation === 1) return request
  // As a PNG, a phone's photo is larger than the cloud takes.
  const content = await photo.rotate().jpeg({ quality: 92 }).toBuffer()
  // This link to the original lets the copy pass as an input: assertEditIsWhole looks up the
  // sourceBlobHash recorded for it.
  const generationSource = { source: 'mcp_image_edit_workspace', sourceBlobHash: file.blobHash, role: 'input' }
  const { blobHash } = await store.assets.storeGeneratedMedia({
    kind: 'image',
    mimeType: 'image/jpeg',
    fileName: 'input.jpg',
    content,
    generationSource,
  })
  // With a mask, the original stays the source and the upright copy becomes the input. Without
  // one, the copy must replace the source, since upscale and removeBackground refuse a separate
  // input.
  return request.maskBlobHash ? { ...request, inputBlobHash: blobHash } : { ...request, sourceBlobHash: blobHash }
}

export function assertEditTargetIsFree(store: LocalStore, { projectId, canvasWindowId }: ImageEditToolRequest): void {
  if (!canvasWindowId) return
  const node = findWindow(requireCanvas(store, projectId).document, canvasWindowId)
  if (!node) throw new Error('Target canvas node was not found.')
  assertNotBusy(node, 'Target node already has an active task.')
}

/** An edit's result in the size and form that were asked for. Any other image as it is. */
export async function normalizeMcpImageEditResult(
  { localStore: store, renderWorker }: Pick<ProductionServices, 'localStore' | 'renderWorker'>,
  { generationSource: source }: ImageGenerationRequest,
  generated: GeneratedImageAsset,
): Promise<GeneratedImageAsset> {
  if (source?.mcpImageEdit !== true) return generated
  // Taken before the first await and run after the render job, so a failed check stops the edit
  // before anything is stored.
  const assertAccess = freezeLocalOperationAccess(store)
  const asset = { ...generated, imageUrl: await readImageDataUrl(store, generated.blobHash) }
  const { storedInput, width, height } = await renderWorker.runDesktopRenderJob({ kind: 'normalize_image_edit', source, asset })
  assertAccess()
  // Without storedInput the generated blob is kept. Otherwise the fields of the newly stored
  // asset, its hash included, override the generated ones.
  const kept = { ...generated, ...(storedInput && (await store.assets.storeGeneratedAsset(storeGeneratedAssetInput(storedInput)))) }
  // Later spreads win: the worker's fields replace the request's, which replace those of the
  // generated asset.
  const generationSource = { ...generated.generationSource, ...source, ...storedInput?.generationSource }
  return { ...kept, imageUrl: createTovanAssetUrl(kept.blobHash), width, height, generationSource }
}

export async function readImageDataUrl(store: LocalStore, blobHash: string): Promise<string> {
  const file = findMedia(store, blobHash, 'image')
  // Exactly 32 MiB still passes. The limit counts file bytes; base64 makes the text a third
  // longer, so 33,554,432 bytes become 44,739,244 characters.
  if (!file || file.sizeBytes > MAX_EDIT_IMAGE_BYTES) throw new Error('An accessible image up to 32 MiB is required.')
  return `data:${file.mimeType};base64,${await readFile(file.filePath, 'base64')}`
}

function assertEditIsWhole(
  store: LocalStore,
  { operation, sourceBlobHash, inputBlobHash, maskBlobHash, prompt, resolution = '2K' }: ImageEditToolRequest,
) {
  // Any operation other than these two needs a mask and may have a separate input.
  const isMasked = operation !== 'upscale' && operation !== 'removeBackground'
  if (!findMedia(store, sourceBlobHash, 'image')) throw new Error('Source image is not accessible.')
  if (operation === 'upscale' && resolution !== '2K' && resolution !== '4K') throw new Error('Upscale supports 2K or 4K.')
  if (operation === 'localEdit' && !prompt.trim()) throw new Error('A local-edit instruction is required.')
  if (operation === 'outpaint' && !inputBlobHash) throw new Error('outpaint requires the expanded inputBlobHash from prepare_image_edit.')
  if (isMasked && !maskBlobHash) throw new Error('A binary PNG mask is required.')
  if (!isMasked && (maskBlobHash || inputBlobHash)) throw new Error('This operation accepts only the source image.')
  if (inputBlobHash && !findMedia(store, inputBlobHash, 'image')) throw new Error('Input image is not accessible.')
  // The result is recorded as made of the source: another input may be somebody's photograph.
  const isOfSource = (hash: string) =>
    hash === sourceBlobHash || store.repositories.worlds.getAssetGenerationSource(hash).sourceBlobHash === sourceBlobHash
  // Only one step of descent counts. If B is recorded as made of A, and C as made of B, then B is
  // accepted for source A but C is not.
  if (inputBlobHash && !isOfSource(inputBlobHash))
    throw new Error('inputBlobHash must be what prepare_image_edit has made of sourceBlobHash.')
  // A mask that cannot be found yields undefined here, so it fails with the same message as one of
  // another type.
  if (maskBlobHash && findMedia(store, maskBlobHash, 'image')?.mimeType !== 'image/png')
    throw new Error('The edit mask must be an accessible PNG.')
}

function assertUpscaleEnlarges(
  { sourceWidth: width, sourceHeight: height }: Pick<ImageEdit, 'sourceWidth' | 'sourceHeight'>,
  resolution: UpscaleResolution,
) {
  const enlarging = getEnlargingResolutions({ width, height })
  if (enlarging.includes(resolution)) return
  // If only 4K enlarges the picture, a 2K request is told to use 4K; with an empty list, no
  // upscale is advised.
  const advice = enlarging[0] ? `Use ${enlarging[0]}.` : 'It needs no upscale.'
  throw new Error(`The source image has ${width} × ${height} pixels, which is ${resolution} or larger already. ${advice}`)
}

async function inspectPictures({ localStore: store, renderWorker }: ProductionServices, request: ImageEditToolRequest) {
  const assertAccess = freezeLocalOperationAccess(store)
  const source = await readImageDataUrl(store, request.sourceBlobHash)
  // Without a separate input the source stands in for it, and the worker compares the picture with
  // itself.
  const input = request.inputBlobHash ? await readImageDataUrl(store, request.inputBlobHash) : source
  const mask = request.maskBlobHash && (await readImageDataUrl(store, request.maskBlobHash))
  const { sourceWidth, sourceHeight, outputWidth, outputHeight } = await renderWorker.runDesktopRenderJob({
    kind: 'inspect_image_edit',
    source,
    input,
    mask,
  })
  assertAccess()
  const keepsSize = outputWidth === sourceWidth && outputHeight === sourceHeight
  if (request.operation !== 'outpaint' && !keepsSize) throw new Error('Only outpaint can change input canvas dimensions.')
  // Growing one side is enough, but neither may shrink. From a 1000 × 800 source, 1200 × 800
  // passes, while 1200 × 700 and an unchanged 1000 × 800 are refused.
  if (request.operation === 'outpaint' && (keepsSize || outputWidth < sourceWidth || outputHeight < sourceHeight)) {
    throw new Error('Outpaint input must extend the source canvas.')
  }
  return { sourceWidth, sourceHeight, outputWidth, outputHeight }
}
