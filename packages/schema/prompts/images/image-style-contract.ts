import { fingerprint } from '../../fingerprint'
import { canonicalizeImageReferenceInputs, type ImageReferenceInput } from './image-prompt'
import type { GenerationReferenceRole } from '../reference-bindings'
import { toText, toTexts } from '../../record-reading'
import type { WorldAssetKind } from '../../records/world'
import { type ContentReferences, filterGenerationContentReferences } from '../../production/styles/style-images'

export const IMAGE_STYLE_CONTRACT_VERSION = 'image-style-contract-v1'

/** The most content images that a request with a contract sends. */
export const MAX_PROVIDER_IMAGE_REFERENCES = 9

/** The style of an asset image as it was when the user asked for the image, whatever becomes of the world's meanwhile. */
export interface ImageStyleContract {
  version: typeof IMAGE_STYLE_CONTRACT_VERSION
  /** The language of the asset's prompt. */
  locale?: 'zh' | 'en'
  selectionMode: 'inherit_world' | 'asset_override'
  profileId: string
  presetId?: string
  assetKind: WorldAssetKind
  /** The asset's own prompt; the one part that may change afterwards. */
  subjectPrompt: string
  stylePrompt: string
  styleNegativePrompt?: string
  /** Style images, which must not be sent as content. */
  styleReferenceBlobHashes?: string[]
  /** Roles whose rules the subject prompt already holds. */
  precomposedReferenceRoles?: GenerationReferenceRole[]
  definitionFingerprint: string
}

export type ImageStyleContractFields = Omit<ImageStyleContract, 'version' | 'definitionFingerprint'>

export function createImageStyleContract(fields: ImageStyleContractFields): ImageStyleContract {
  const contract = normalizeStyleContract({ ...fields, definitionFingerprint: '' })
  return { ...contract, definitionFingerprint: imageGenerationStyleContractFingerprint(contract) }
}

export function normalizeStyleContract(
  contract: ImageStyleContractFields & Pick<ImageStyleContract, 'definitionFingerprint'>,
): ImageStyleContract {
  const { locale } = contract
  if (locale !== undefined && locale !== 'zh' && locale !== 'en') throw new Error('Image style contract locale is invalid.')
  const presetId = toText(contract.presetId)
  const styleNegativePrompt = toText(contract.styleNegativePrompt)
  const styleReferenceBlobHashes = toTexts(contract.styleReferenceBlobHashes)
  const precomposedReferenceRoles = [...new Set(contract.precomposedReferenceRoles)]
  return {
    version: IMAGE_STYLE_CONTRACT_VERSION,
    ...(locale && { locale }),
    selectionMode: contract.selectionMode,
    profileId: contract.profileId.trim(),
    ...(presetId && { presetId }),
    assetKind: contract.assetKind,
    subjectPrompt: contract.subjectPrompt.trim(),
    stylePrompt: contract.stylePrompt.trim(),
    ...(styleNegativePrompt && { styleNegativePrompt }),
    ...(styleReferenceBlobHashes.length > 0 && { styleReferenceBlobHashes }),
    ...(precomposedReferenceRoles.length > 0 && { precomposedReferenceRoles }),
    definitionFingerprint: contract.definitionFingerprint.trim(),
  }
}

export function imageGenerationStyleContractFingerprint(contract: ImageStyleContractFields): string {
  const lines = [
    contract.selectionMode,
    contract.profileId.trim(),
    toText(contract.presetId),
    contract.assetKind,
    contract.stylePrompt.trim(),
    toText(contract.styleNegativePrompt),
    ...toTexts(contract.styleReferenceBlobHashes),
    ...(contract.locale ? [`locale:${contract.locale}`] : []),
  ]
  return fingerprint(lines.join('\n'))
}

/** The content images to send. The frozen style images are never sent, so their list is always empty. */
export function resolveFrozenImageStyleReferences<T extends ImageReferenceInput>(
  references: readonly T[],
  styleBlobHashes: readonly string[] | undefined,
): { referenceImages: T[]; styleReferenceBlobHashes: string[] } {
  const content = separateFrozenStyleImages(references, styleBlobHashes).references
  return { referenceImages: canonicalizeImageReferenceInputs(content, MAX_PROVIDER_IMAGE_REFERENCES), styleReferenceBlobHashes: [] }
}

/** A frozen style image counts as style unless it plays a role of its own, which is refused. */
export function separateFrozenStyleImages<T extends ImageReferenceInput>(
  references: readonly T[],
  styleBlobHashes: readonly string[] | undefined,
): ContentReferences<T> {
  const frozen = toTexts(styleBlobHashes)
  const isFrozen = ({ blobHash }: ImageReferenceInput) => frozen.includes(toText(blobHash))
  for (const reference of filterGenerationContentReferences(references).references) {
    const hasOwnRole = (reference.referenceRole ?? 'reference') !== 'reference' || reference.sourceKind === 'asset_refinement_base'
    if (isFrozen(reference) && hasOwnRole) {
      throw new Error('The same image cannot be both a style example and a content reference.')
    }
  }
  return filterGenerationContentReferences(
    references.map((reference) => (isFrozen(reference) ? { ...reference, referenceRole: 'style' } : reference)),
  )
}
