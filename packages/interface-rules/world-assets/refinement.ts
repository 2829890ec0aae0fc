import { ASSET_IMAGE_REFINEMENT_MARKERS } from '#schema/generation/local-image-prompt'
import type { ImageReference } from '#schema/generation/media-requests'
import { IMAGE_PROMPT_MAX_LENGTH } from '#schema/prompts/images/image-prompt'
import type { WorldAssetKind } from '#schema/records/world'
import type { TextLanguage } from '#schema/text-language'

export const ASSET_REFINEMENT_REFERENCE_SOURCE = 'asset_refinement_base'

/** A change to an asset's existing image, in place of a new one. */
export interface AssetImageRefinement {
  baseBlobHash: string
  instruction: string
}

const WORDING = {
  zh: {
    base: '是需要修改的原图。只做以下修改：',
    keep: {
      character: '所有视图中一致地修改。其余内容保持不变：角色身份、五官、体型、服装、视图排列、背景与画风。',
      scene: '其余内容保持不变：地点、空间结构、视角、光线与画风。',
      prop: '其余内容保持不变：道具的轮廓、结构、材质、视角、背景与画风。',
    },
  },
  en: {
    base: 'is the image to edit. Make only this change:',
    keep: {
      character:
        'Make it alike in every view. Keep all else as it is: identity, face, build, clothing, the layout of the views, background and art style.',
      scene: 'Keep all else as it is: the place, its layout, the viewpoint, light and art style.',
      prop: 'Keep all else as it is: silhouette, construction, materials, viewpoint, background and art style.',
    },
  },
}

/** The instruction is never cut: when room is short, the note on what stays goes. */
export function composeAssetImageRefinementPrompt(
  kind: WorldAssetKind,
  refinement: AssetImageRefinement,
  locale: TextLanguage,
  maxLength = IMAGE_PROMPT_MAX_LENGTH,
): string {
  const { base, keep } = WORDING[locale]
  const request = `${ASSET_IMAGE_REFINEMENT_MARKERS[locale]}\n@image1 ${base}\n${requireRefinement(refinement).instruction}`
  const prompt = [`${request}\n${keep[kind]}`, request].find(({ length }) => length <= maxLength)
  if (!prompt) throw new Error(`Image prompt exceeds ${maxLength} characters.`)
  return prompt
}

export function createAssetImageRefinementReference(refinement: AssetImageRefinement): ImageReference {
  return {
    blobHash: requireRefinement(refinement).baseBlobHash,
    sourceKind: ASSET_REFINEMENT_REFERENCE_SOURCE,
    referenceRole: 'reference',
    referenceName: 'Asset refinement base',
  }
}

function requireRefinement(refinement: AssetImageRefinement): AssetImageRefinement {
  const [baseBlobHash, instruction] = [refinement.baseBlobHash.trim(), refinement.instruction.trim()]
  if (!baseBlobHash || !instruction) throw new Error('Asset refinement requires a base image and an edit instruction.')
  return { baseBlobHash, instruction }
}
