import type { ReactNode, RefObject } from 'react'
import type { GenerationMode } from '#schema/generation/media-requests'
import type { ImageResolutionId } from '#schema/generation/resolutions'
import type { CharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import type { JsonRecord } from '#schema/record-reading'
import type { WorldAssetImageVersion, WorldAssetKind } from '#schema/records/world'
import type { AssetCard, AssetImageRefinement, WorldAssetForm } from '#interface-rules/world-assets/index'
import type { AssetGenerationPromptDetails, AssetGenerationState } from '../library/worlds/asset-card-generation'

/** The editor stores nothing itself: its host has the asset, and does all that changes it. */
export interface AssetWorkspaceEditorDrawerProps
  extends Frame,
    Identity,
    Image,
    Run,
    GenerationSettings,
    Reference,
    Voice,
    History,
    Actions {}

interface Frame {
  open: boolean
  presentation?: 'drawer' | 'inline'
  isCreateMode: boolean
  /** Gets the editor's own way of closing, which asks about unsaved changes. */
  requestCloseRef?: RefObject<(() => void) | null>
  onOpenChange: (open: boolean) => void
  /** The user was asked, and goes on editing. */
  onCloseRequestCanceled?: () => void
}

interface Identity {
  worldId: string
  kind: WorldAssetKind
  /** None while it is being made. */
  asset: AssetCard | null | undefined
  form: WorldAssetForm
  onFormChange: (form: WorldAssetForm) => void
  nameError: boolean
  /** False for a name that is taken. */
  validateName?: (name: string) => boolean
  onNameErrorChange: (hasError: boolean) => void
}

interface Image {
  previewImageUrl: string | null | undefined
  previewImageBlobHash: string | null | undefined
  /** No prompt made the image that is shown. */
  uploadedImage?: boolean
  uploadLoading: boolean
  onUploadImage: () => void
}

interface Run {
  generationStatus?: AssetGenerationState['status']
  generationStartedAt?: string
  generationError?: string
  generationErrorCode?: string
  generationTaskId?: string
  generationCancellationMode?: string
  generationRefundableCredits?: number
  generateLoading: boolean
  onCancelGeneration?: () => Promise<unknown>
  /** What a generation would send. */
  promptPreview: string
  generationPrompt?: AssetGenerationPromptDetails | null
  showPromptReadouts?: boolean
}

interface GenerationSettings {
  generationMode: GenerationMode
  imageResolution: ImageResolutionId
  cloudModelId?: string
  onCloudModelIdChange?: (id: string) => void
  onGenerationModeChange: (mode: GenerationMode) => void
  onImageResolutionChange: (resolution: ImageResolutionId) => void
  /** The style picker. */
  generationStyleControl?: ReactNode
}

interface Reference {
  generationReferenceImageUrl?: string | null
  referenceUploadLoading: boolean
  referenceActionDisabled?: boolean
  onUploadGenerationReference: () => void
  onRemoveGenerationReference: () => void
}

interface Voice {
  showVoiceSelector?: boolean
  /** Tells the voice with which a new character will be stored. One that is stored has none but its own. */
  readDefaultVoice?: (() => JsonRecord) | undefined
  customVoiceProfiles?: readonly CharacterVoiceProfile[]
  customVoiceUploadLoading?: boolean
  /** Without it, a chosen voice only goes into the form. */
  onVoiceProfileChange?: (profile: JsonRecord) => void
  onUploadCustomVoice?: () => void
}

interface History {
  historyOpen?: boolean
  imageVersions?: readonly WorldAssetImageVersion[]
  historyLoading?: boolean
  onHistoryOpenChange?: (open: boolean) => void
  onActivateImageVersion?: (version: WorldAssetImageVersion) => void
}

interface Actions {
  hasUnsavedChanges: boolean
  saveLoading?: boolean
  /** True when the asset was saved. */
  onSave: () => Promise<boolean>
  /** Saves first. True when a run has begun. */
  onGenerateImage: (promptOverride?: string | null, refinement?: AssetImageRefinement, cloudModelId?: string) => Promise<boolean>
  canCreateCanvasNode?: boolean
  onCreateCanvasNode?: () => void
  onRemoveFromScript?: () => void
  /** The script has the asset, also where the World doesn't, such as after it was deleted there. */
  isInScript?: boolean | undefined
  /** Nothing is asked first: the host offers to undo it. */
  onDelete: () => void
  deleteLoading: boolean
  deleteLabel?: string
  actionBusy: boolean
  assetActionsDisabled?: boolean
}
