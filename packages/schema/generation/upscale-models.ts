import { toRecord, toText } from '../record-reading'

/** The cloud's enhancement models. Its catalogue tells them from generators by the beginning of the id. */
export const RUVUVEDU_IMAGE_MODEL_ID = 'image-upscale-ruvuvedu'
export const TOPAZ_IMAGE_MODEL_ID = 'image-upscale-topaz'
export const LEGACY_IMAGE_UPSCALE_MODEL_ID = 'image-upscale-mediakit'
export const RUVUVEDU_VIDEO_MODEL_ID = 'video-upscale-ruvuvedu'
export const TOPAZ_VIDEO_MODEL_ID = 'video-upscale-topaz'

/** The first of each is the default. */
const UPSCALE_MODELS = {
  image: [RUVUVEDU_IMAGE_MODEL_ID, TOPAZ_IMAGE_MODEL_ID, LEGACY_IMAGE_UPSCALE_MODEL_ID],
  video: [RUVUVEDU_VIDEO_MODEL_ID, TOPAZ_VIDEO_MODEL_ID],
} as const

export function isVideoUpscaleModel(modelId: string | null | undefined): boolean {
  return modelId?.startsWith('video-upscale-') === true
}

/** A node keeps the source of its last enhancement: only the run that the source names is one, not a later generation. */
export function isVideoUpscaleSource(generationSource: unknown, runId: string | null | undefined): boolean {
  const { source, operation, upscaleRunId } = toRecord(generationSource)
  return source === 'canvas_media_upscale' && operation === 'upscale' && toText(runId) !== '' && toText(upscaleRunId) === toText(runId)
}

/** The frozen model is the one whose price the user has accepted. */
export function resolveCloudUpscaleModelId(kind: 'image' | 'video', selectedId: string | undefined, frozenId: unknown): string {
  const [selected, frozen] = [toText(selectedId), toText(frozenId)]
  if (selected && frozen && selected !== frozen) throw new Error('[INVALID_INPUT] Enhancement model differs from the selected model.')
  const resolved = selected || frozen || UPSCALE_MODELS[kind][0]
  if (!UPSCALE_MODELS[kind].some((id) => id === resolved)) throw new Error('[INVALID_INPUT] Unsupported enhancement model.')
  return resolved
}

/** The price class of an enhancement by a factor, after the long side of its result. Nothing while that isn't known. */
export function topazImageTier(sourceWidth: number, sourceHeight: number, upscaleFactor: number): '2K' | '4K' | '8K' | undefined {
  const longSide = Math.max(sourceWidth, sourceHeight) * upscaleFactor
  if (!(longSide > 0)) return undefined
  return longSide <= 2048 ? '2K' : longSide <= 4096 ? '4K' : '8K'
}
