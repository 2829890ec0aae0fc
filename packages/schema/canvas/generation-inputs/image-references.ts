import type { ImageReference } from '../../generation/media-requests'
import { normalizeReferencePolicy, type ReferencePolicy } from '../../production/reference-policy'
import { setFields } from '../../production/set-fields'
import type { AssembledReferences } from '../../production/shots/shot-reference-assembly'
import { rewritePromptWithoutStyleImages } from '../../production/styles/style-image-prompts'
import { filterGenerationContentReferences } from '../../production/styles/style-images'
import { resolveWorldStyleOverrideProfile, resolveWorldStyleProfile } from '../../production/styles/world-style-resolution'
import { projectWorldAssetStyle } from '../../prompts/assets/asset-style-projection'
import { canonicalizeImageReferenceInputs } from '../../prompts/images/image-prompt'
import { type JsonRecord, toText } from '../../record-reading'
import type { WorldBundle } from '../../records/world'
import type { TextLanguage } from '../../text-language'
import { type CanvasGraph, getConnectedImageReferenceInputs } from './connected-references'
import { toManualReferenceInputs } from './manual-references'
import { orderReferencesByManualOrder } from './reference-order'
import { compactImageReferenceInput, keepGenerationContentReference } from './request-references'
import {
  assembleWithoutWorld,
  showPresentPictures,
  toAssembledImageReferenceInputs,
  toShotReferenceInput,
  withoutStyleImages,
  type WorldReferenceStore,
} from './world-references'

/** A node that is about to generate. Its data may be ahead of the document's. */
export interface GeneratingNode {
  nodeId: string
  data: JsonRecord
  document: CanvasGraph
}

export interface ImageGenerationReferences {
  /** With the style as an image model is told it, and without the style images. */
  assembledReferences: AssembledReferences | undefined
  referenceImages: ImageReference[]
  /** Renumbers the images that a prompt names; throws when it names a style image. */
  rewriteStyleImagePrompt: (prompt: string) => string
}

export async function buildImageGenerationReferences(
  node: GeneratingNode,
  options: { store: WorldReferenceStore; worldId?: string | null | undefined; locale?: TextLanguage },
): Promise<ImageGenerationReferences> {
  const { store, locale = 'zh' } = options
  const worldId = toText(options.worldId) || toText(node.data.worldId)
  const shotId = `image_${node.nodeId}`
  const policy = normalizeReferencePolicy(node.data.referencePolicy)
  const pictured = { ...policy, voiceProfileRef: undefined, motionBoardBlobHash: undefined }
  const [assembled, world] = worldId
    ? await Promise.all([store.assembleShotReferences(toShotReferenceInput(worldId, shotId, pictured, [])), store.getWorld(worldId)])
    : [assembleWithoutWorld(shotId, node.data), null]

  const { references, imageIndexes } = filterGenerationContentReferences(
    getImageGenerationReferenceInputs(node, assembled, { includeStyle: true }),
  )
  return {
    assembledReferences: withoutStyleImages(assembled && setFields({ ...assembled, ...projectStyle(policy, world, locale) })),
    referenceImages: references,
    rewriteStyleImagePrompt: (prompt) => rewritePromptWithoutStyleImages(prompt, imageIndexes),
  }
}

function projectStyle({ styleOverride, styleProfileId }: ReferencePolicy, world: WorldBundle | null, locale: TextLanguage) {
  const profile =
    resolveWorldStyleOverrideProfile(styleOverride) ?? (world && resolveWorldStyleProfile(world.world.style, styleProfileId).profile)
  if (!profile) return {}
  const { stylePrompt, styleNegativePrompt } = projectWorldAssetStyle({
    presetId: profile.preset,
    stylePrompt: profile.stylePrompt,
    styleNegativePrompt: profile.negativePrompt,
    locale,
  })
  return { stylePrompt, styleNegativePrompt }
}

/** Unlike a video, an image is sent all its inputs whatever its prompt mentions. */
function getImageGenerationReferenceInputs(
  { nodeId, data, document }: GeneratingNode,
  assembled: AssembledReferences | undefined,
  { includeStyle = false } = {},
): ImageReference[] {
  const ofWorld = toAssembledImageReferenceInputs(assembled, nodeId, includeStyle)
  const candidates = [
    ...ofWorld,
    ...showPresentPictures(getConnectedImageReferenceInputs(nodeId, document), ofWorld),
    ...toManualReferenceInputs(data.manualReferenceImages, nodeId),
  ]
  // For its refusals: once duplicates are merged, a picture that is both style and content no longer shows as such.
  if (includeStyle) filterGenerationContentReferences(candidates)
  const distinct = canonicalizeImageReferenceInputs(includeStyle ? candidates : candidates.filter(keepGenerationContentReference))
  return orderReferencesByManualOrder(distinct.map(compactImageReferenceInput), data.referenceInputOrder)
}
