/*
 * Rebuilds a request's prompt from the subject and style in its contract, whatever prompt came
 * with it. The contract is checked first, then style images are taken out, repeats are merged and
 * the list is capped, and the markers in the subject are renumbered to match before the prompt is
 * composed. The result holds the matching pictures and subject with a record of what was used. A
 * request without a contract comes back as it is.
 */
import { applyWorldAssetImageStyleGuardrails } from '../assets/asset-style-projection'
import {
  canonicalizeImageReferenceInputs,
  composeImageGenerationPromptDetailed,
  IMAGE_PROMPT_COMPOSER_VERSION,
  type ImageReferenceInput,
  normalizeReferenceMediaIdentity,
} from './image-prompt'
import { type JsonRecord, numberOr } from '../../record-reading'
import { worldAssetKindToGeneratedImageTargetKind } from '../../records/canonical-image-role'
import { readSubjectPromptLanguage } from '../assets/asset-sheet-prompt'
import {
  IMAGE_STYLE_CONTRACT_VERSION,
  type ImageStyleContract,
  imageGenerationStyleContractFingerprint,
  MAX_PROVIDER_IMAGE_REFERENCES,
  normalizeStyleContract,
  separateFrozenStyleImages,
} from './image-style-contract'
import { showsOtherLook } from '../reference-bindings'
import { renumberImages, rewritePromptWithoutStyleImages } from '../../production/styles/style-image-prompts'

interface ContractedImageRequest {
  prompt: string
  targetKind?: string
  referenceImages?: ImageReferenceInput[]
  styleContract?: ImageStyleContract
  generationSource?: JsonRecord
}

/** Composes the request's prompt anew in exactly the style that its contract froze. Throws when the two don't agree. */
export function enforceImageGenerationStyleContract<T extends ContractedImageRequest>(request: T, options: { maxLength?: number } = {}): T {
  if (!request.styleContract) return request
  const contract = checkStyleContract(request.styleContract, request.targetKind)
  const { referenceImages = [], generationSource: source } = request

  const content = separateFrozenStyleImages(referenceImages, contract.styleReferenceBlobHashes)
  const sent = canonicalizeImageReferenceInputs(content.references, MAX_PROVIDER_IMAGE_REFERENCES)
  const subjectPrompt = pointAtSentImages(
    rewritePromptWithoutStyleImages(contract.subjectPrompt, content.imageIndexes),
    content.references,
    sent,
  )
  const style = applyWorldAssetImageStyleGuardrails({
    kind: contract.assetKind,
    stylePrompt: contract.stylePrompt,
    styleNegativePrompt: contract.styleNegativePrompt,
    stylePresetId: contract.presetId,
    subjectPrompt,
    locale: contract.locale ?? readSubjectPromptLanguage(subjectPrompt),
  })
  // The guarded style is spread first, so the fields below it win. Only a custom prompt is kept
  // whole; otherwise the composer may part the subject into facts and layout.
  const composed = composeImageGenerationPromptDetailed({
    ...style,
    prompt: subjectPrompt,
    preserveSubjectPrompt: source?.providerPromptMode === 'custom',
    references: sent,
    precomposedReferenceRoles: contract.precomposedReferenceRoles,
    styleAuthority: 'locked',
    maxLength: options.maxLength,
  })
  // Subject and pictures are stored together because the new markers fit only the new list. The
  // fingerprint does not cover the subject and stays valid. On a second pass no style image is
  // left to count, so taking the larger count keeps the earlier one, as 1 over 0.
  return {
    ...request,
    prompt: composed.prompt,
    referenceImages: sent.length > 0 ? sent : undefined,
    styleContract: { ...contract, subjectPrompt },
    generationSource: {
      ...source,
      prompt: composed.prompt,
      promptComposerVersion: IMAGE_PROMPT_COMPOSER_VERSION,
      styleSelectionMode: contract.selectionMode,
      styleProfileId: contract.profileId,
      styleContractVersion: contract.version,
      styleDefinitionFingerprint: contract.definitionFingerprint,
      stylePrompt: style.stylePrompt ?? '',
      styleNegativePrompt: style.styleNegativePrompt ?? '',
      styleReferenceBlobHashes: [],
      omittedImageStyleReferenceInputCount: Math.max(content.omittedCount, numberOr(source?.omittedImageStyleReferenceInputCount, 0)),
      ...(composed.droppedSectionIds.length > 0 && { droppedPromptSections: composed.droppedSectionIds }),
      ...(composed.compactedSectionIds.length > 0 && { compactedPromptSections: composed.compactedSectionIds }),
    },
  }
}

/** For a model that takes fewer pictures. The prompt speaks only of those that are sent. */
export function leaveOutOtherLook<T extends ContractedImageRequest>(request: T): T {
  const { referenceImages = [] } = request
  const kept = referenceImages.filter((reference) => !showsOtherLook(reference))
  // With nothing to leave out, the very same request comes back without composing again.
  return kept.length === referenceImages.length ? request : enforceImageGenerationStyleContract({ ...request, referenceImages: kept })
}

function checkStyleContract(given: ImageStyleContract, targetKind: string | undefined): ImageStyleContract {
  // Has to look at the given contract, because normalizing writes the current version into it.
  if (given.version !== IMAGE_STYLE_CONTRACT_VERSION) throw new Error('Image style contract version is unsupported.')
  const contract = normalizeStyleContract(given)
  if (!contract.profileId || !contract.subjectPrompt) throw new Error('Image style contract must include a profile and subject prompt.')
  if (targetKind !== worldAssetKindToGeneratedImageTargetKind(contract.assetKind)) {
    throw new Error('Image style contract asset kind does not match the generation target.')
  }
  // Computed from the trimmed fields, so stray blanks do no harm. The subject and the precomposed
  // roles are outside it and may differ.
  if (imageGenerationStyleContractFingerprint(contract) !== contract.definitionFingerprint) {
    throw new Error('Image style contract fingerprint does not match its frozen definition.')
  }
  if (!contract.stylePrompt) throw new Error('Image style contract must include a non-empty style prompt.')
  return contract
}

/** Repeated images were merged and the last ones left out: each marker must still name the picture that it meant. */
function pointAtSentImages(prompt: string, content: readonly ImageReferenceInput[], sent: readonly ImageReferenceInput[]): string {
  // Keyed by stored hash or address, so a repeat finds the place of the picture that it was merged
  // into.
  const positions = new Map(sent.map((reference, index) => [normalizeReferenceMediaIdentity(reference)?.key, index + 1]))
  return renumberImages(prompt, (position) => {
    const reference = content[position - 1]
    if (!reference) return undefined
    const sentPosition = positions.get(normalizeReferenceMediaIdentity(reference)?.key)
    // Reached by a picture that the cap cut off. Failing here keeps the prompt from speaking of a
    // picture that is not sent.
    if (sentPosition === undefined) {
      throw new Error(
        `The prompt refers to a reference image beyond the first ${MAX_PROVIDER_IMAGE_REFERENCES}. Remove that image reference from the prompt before generating.`,
      )
    }
    return sentPosition
  })
}
