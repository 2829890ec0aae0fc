export { ImageBatchCandidates } from './image-batch-candidates'
export { MediaVersionCard } from './media-version-card'
export { AssetMentionChip, AssetMentionText, AssetMentionThumbnail } from './mentions/asset-mention-chip'
export { AssetMentionEditor, type AssetMentionEditorProps } from './mentions/asset-mention-editor'
export type { AssetMentionInsertionHandle } from './mentions/mention-field'
export { PromptStylePicker, type PromptStylePickerProps } from './styles/prompt-style-picker'
export {
  inheritWorldStyleValue,
  noPresetStyleValue,
  stylePresetValuePrefix,
  updatePolicyStyle,
  worldStyleProfileValuePrefix,
} from './styles/style-choice'
export {
  prioritizeSelectedStyle,
  uniqueWorldStyleProfilesForLibrary,
  worldStylePresetCategoryFilters,
  worldStylePresetDescription,
  worldStylePresetName,
  worldStylePresetPreviewUrl,
  worldStyleProfileDescription,
  worldStyleProfileDisplayName,
  worldStyleProfilePreviewUrl,
} from './styles/style-presentation'
export { WorldStyleBindingCard } from './style-library/world-style-binding-card'
export { WorldStyleBindingControl, type WorldStyleBindingHandle } from './style-library/world-style-binding-control'
export { WorldStyleEditorDialog } from './style-library/world-style-editor-dialog'
export { WorldStyleLibraryDialog } from './style-library/world-style-library-dialog'
export { VisualStyleCard } from './styles/visual-style-card'
export { type StyleLibraryView, WorldStyleLibraryNavigation } from './styles/world-style-library-navigation'
export { AssetBatchDeleteDialog } from './cards/asset-batch-delete-dialog'
export { AssetBatchSelectionFooter } from './cards/asset-batch-selection-footer'
export { AssetCollectionCard, type AssetCollectionItem, AssetCollectionSection } from './cards/asset-collection-section'
export { ASSET_KIND_ICONS, assetNamespace } from './cards/asset-kinds'
export { WorldAssetCard, type WorldAssetCardProps } from './cards/world-asset-card'
export { CharacterVoiceSummary, VoicePreviewButton } from './voices/character-voice-summary'
export { useVoicePreview, type VoicePreview } from './voices/use-voice-preview'
export { WorldBindingPreviewPopover } from './world-binding-preview-popover'
export { buildCanvasReferenceMentionOptions, buildWorldAssetMentionOptions, offersSameMentions } from './mentions/mention-options'
export { buildScriptAssetMentionOptions } from './mentions/script-mention-options'
