export { createWorldAssetActionRegistry, type WorldAssetActionRegistry } from './action-registry'
export {
  type AssetCard,
  type AssetGroups,
  buildAssetGroups,
  buildWorldAssetGenerationSourceMap,
  compareDraftAssetsByLatest,
  compareLaterFirst,
  emptyAssetGroups,
  findAssetCardById,
  findDuplicateWorldAsset,
  findPrimaryAttachment,
  flattenAssetGroups,
  GENERATION_REFERENCE_ROLE,
  latestAsset,
  visibleAssetCardImageUrl,
} from '#schema/canvas/world-assets/asset-card'
export {
  assetFormDirty,
  assetFormFromCard,
  createWorldAssetImagePrompt,
  emptyAssetForm,
  getAssetGenerationReference,
  getAssetImagePrompt,
  getAssetVisualDescription,
  isReusableAssetPrompt,
  updateAssetWorkspaceVisualDescription,
  type WorldAssetForm,
} from './asset-form'
export {
  buildWorldAssetImageGenerationPrompt,
  createWorldAssetImageGenerationRequest,
  createWorldAssetImagePromptPreview,
  resolveWorldAssetGenerationStyleProfile,
  type WorldAssetImageRequestInput,
  type WorldAssetPromptInput,
} from './image-request'
export { createPendingAssetCard, createPendingGenerationReferenceAttachment } from './pending-asset'
export {
  ASSET_REFINEMENT_REFERENCE_SOURCE,
  type AssetImageRefinement,
  composeAssetImageRefinementPrompt,
  createAssetImageRefinementReference,
} from './refinement'
export { resolveGeneratedImageSubmittedPrompt, resolveStoredImageSubmittedPrompt } from './submitted-prompt'
