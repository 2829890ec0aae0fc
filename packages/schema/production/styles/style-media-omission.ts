/*
 * Removes style media from image and video requests and brings the prompts into line with the
 * images that are left. The filter runs first, over the original references, because its index map
 * is what the prompts are rewritten with; a conflict between references throws before any prompt
 * is touched. Both functions return a new object, leave the given request unchanged, and note the
 * policy and the count of omitted media in generationSource.
 */
import { type JsonRecord, numberOr } from '../../record-reading'
import { rewritePromptContext, rewritePromptWithoutStyleImages } from './style-image-prompts'
import { filterGenerationContentReferences, type MediaReference } from './style-images'

/** Recorded with every generation: a style reaches the generator as text alone. */
const GENERATION_STYLE_MEDIA_POLICY = 'style_as_text_only'

interface ImageRequest {
  prompt: string
  referenceImages?: MediaReference[]
  generationSource?: JsonRecord
}

interface VideoRequest {
  prompt?: string
  providerPromptOverride?: string
  promptContext?: unknown
  referenceImages?: MediaReference[]
  referenceMedia?: MediaReference[]
  generationSource?: JsonRecord
}

/** Applying it to its own result changes nothing. */
export function omitImageStyleReferenceMedia<T extends ImageRequest>(request: T): T {
  // A request without references gives an empty map, which leaves the prompt as it is.
  const { references, imageIndexes, omittedCount } = filterGenerationContentReferences(request.referenceImages ?? [])
  const source = request.generationSource
  // The spread comes first so that the new values win. The larger count is kept: a first pass
  // records max(1, 0) = 1, a second max(0, 1) = 1.
  return {
    ...request,
    prompt: rewritePromptWithoutStyleImages(request.prompt, imageIndexes),
    ...(request.referenceImages && { referenceImages: references }),
    generationSource: {
      ...source,
      imageStyleReferencePolicy: GENERATION_STYLE_MEDIA_POLICY,
      omittedImageStyleReferenceInputCount: Math.max(omittedCount, numberOr(source?.omittedImageStyleReferenceInputCount, 0)),
    },
  }
}

/** A video's prompt counts the images of both lists, the reference images first. */
export function omitVideoStyleReferenceMedia<T extends VideoRequest>(request: T): T {
  const { referenceImages, referenceMedia, providerPromptOverride, promptContext, generationSource: source } = request
  // Filtering the joined lists also catches a picture that is style in one list and content in the
  // other.
  const { imageIndexes, omittedCount } = filterGenerationContentReferences([...(referenceImages ?? []), ...(referenceMedia ?? [])])
  const rewrite = (text: string) => rewritePromptWithoutStyleImages(text, imageIndexes)
  // Optional fields are added just when present, but prompt is always set. Each list is filtered
  // again by itself to keep the two apart; the index maps of those calls start from 1 per list and
  // must not be used for prompts.
  return {
    ...request,
    prompt: rewrite(request.prompt ?? ''),
    ...(providerPromptOverride !== undefined && { providerPromptOverride: rewrite(providerPromptOverride) }),
    ...(promptContext !== undefined && { promptContext: rewritePromptContext(promptContext, imageIndexes) }),
    ...(referenceImages && { referenceImages: filterGenerationContentReferences(referenceImages).references }),
    ...(referenceMedia && { referenceMedia: filterGenerationContentReferences(referenceMedia).references }),
    generationSource: {
      ...source,
      ...(typeof source?.originalPrompt === 'string' && { originalPrompt: rewrite(source.originalPrompt) }),
      videoStyleReferencePolicy: GENERATION_STYLE_MEDIA_POLICY,
      omittedVideoStyleReferenceInputCount: Math.max(omittedCount, numberOr(source?.omittedVideoStyleReferenceInputCount, 0)),
    },
  }
}
