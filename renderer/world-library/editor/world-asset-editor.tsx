/*
 * Draws the asset drawer and feeds it from a set of hooks that share one object, `edited`. That
 * object carries the session, the form, the asset and its generation, and the voice, image, saving
 * and generation hooks all take it first. Their results are then chained: the wait for a voice
 * goes into the image actions and the saving, and the saving goes into the generation. What the
 * user picks flows back through `updateSession` or, for resolution and cloud model, through
 * `onImageSettingsChange` to the parent.
 */
import { useCallback, useMemo } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { canDesktopUiExecuteGeneration, isGenerationRunning } from '#schema/canvas/generation-state/index'
import { visibleStoredImageUrl } from '#schema/canvas/visible-images'
import { defaultGenerationMode } from '#schema/generation/generation-mode'
import type { ImageResolutionId } from '#schema/generation/resolutions'
import { listUploadedCharacterVoiceProfiles } from '#schema/production/voices/uploaded-voices'
import { parseWorldStyle } from '#schema/production/styles/world-style'
import type { AssetCard, WorldAssetForm } from '#interface-rules/world-assets/index'
import { PromptStylePicker, updatePolicyStyle } from '../../asset-controls'
import { AssetWorkspaceEditorDrawer } from '../../asset-editor'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { useGenerationSettingsQuery } from '../../generation-controls'
import {
  getAssetGenerationPromptDetails,
  resolveGeneratedAssetImageBlobHash,
  resolveGeneratedAssetImageUrl,
} from '../../library/worlds/asset-card-generation'
import type { WorldContent } from '../use-world-content'
import { findDefaultVoice } from './asset-submission'
import { previewImagePrompt } from './prompt-preview'
import { useAssetGeneration } from './use-asset-generation'
import { isNameAcceptable, useAssetSaving } from './use-asset-saving'
import { useAssetVoice } from './use-asset-voice'
import { useDeletedAssetNotice } from './use-deleted-asset-notice'
import { useEditedAsset } from './use-edited-asset'
import type { EditorNavigation } from './use-editor-session'
import { useImageActions } from './use-image-actions'

/** These hold from one asset to the next. */
export interface ImageSettings {
  resolution: ImageResolutionId
  cloudModelId?: string
}

/**
 * The optional callbacks double as switches. Without `onAddToCanvas` the drawer is told that no
 * canvas node can be created, and `onRemoveFromScript` is handed on as it is, undefined included.
 */
interface WorldAssetEditorProps {
  presentation: 'drawer' | 'inline'
  content: WorldContent
  navigation: EditorNavigation
  imageSettings: ImageSettings
  /**
   * Receives just the field that changed, so the owner has to merge the patch into the settings it
   * holds.
   */
  onImageSettingsChange: (patch: Partial<ImageSettings>) => void
  initialForm: WorldAssetForm | undefined
  /**
   * Used three times: by the notice about a deleted asset, as part of `isBusy`, and as the loading
   * state of the delete action.
   */
  deleting: boolean
  onDelete: (asset: AssetCard) => void
  onAddToCanvas: ((assets: readonly AssetCard[]) => void) | undefined
  onAssetSaved: ((asset: AssetCard) => void) | undefined
  undoScreen: string | undefined
  onRemoveFromScript: (() => void) | undefined
  isInScript: boolean | undefined
}

/** Connects the editor to the store. The form lives here, so that typing draws none of the cards again. */
export function WorldAssetEditor({
  content,
  navigation,
  imageSettings,
  onImageSettingsChange,
  onAddToCanvas,
  ...props
}: WorldAssetEditorProps) {
  const { t, ...i18n } = useI18n()
  // Two prompt languages are used here: any locale other than `zh` counts as `en`, for the
  // generation as well as for the prompt preview.
  const locale = i18n.locale === 'zh' ? 'zh' : 'en'
  const edited = useEditedAsset(content, navigation, props.initialForm, props.undoScreen, props.isInScript)
  // `session` tells three states apart. Null means that the editor is closed, a session whose `id`
  // is null is creating a new asset, and any other session edits an existing one. That is why the
  // reads below need `session?.` and a fallback.
  const { worldId, bundle, session, asset, form, generation, uploadedImage, updateSession } = edited
  useDeletedAssetNotice(edited, props.deleting, navigation.closeAssetEditor)
  const defaultMode = defaultGenerationMode(useGenerationSettingsQuery().data)
  // A chosen mode is stored with the default that held when it was chosen, and counts only while
  // that default still holds. If the user picks mode X under default A and the settings then
  // change the default to B, the stored A no longer matches and the mode becomes B.
  const generationMode = session?.modeChoice?.defaultMode === defaultMode ? session.modeChoice.mode : defaultMode

  const voice = useAssetVoice(edited)
  // `waitForVoice` goes to both the image actions and the saving, so `useAssetVoice` has to be
  // called before them.
  const images = useImageActions(edited, voice.waitForVoice)
  const saveAsset = useAssetSaving(edited, voice.waitForVoice, props.onAssetSaved)
  // Takes `saveAsset` itself, so a generation saves through the same path as the save button, but
  // without the toast that `save` adds.
  const run = useAssetGeneration(edited, saveAsset, { generationMode, resolution: imageSettings.resolution, locale })

  // Handed to the drawer as `onSave`; the boolean tells it whether the asset was stored.
  async function save() {
    // True when the card has a picture, no uploaded image stands in for it, and the prompt differs
    // from the untouched form. Both prompts are trimmed, so "red door " against "red door" is no
    // change. The toast then tells the user that the new text was saved while the picture stayed.
    const isDrawnOtherwise =
      Boolean(asset?.previewUrl) && !uploadedImage && form.imagePrompt.trim() !== edited.untouchedForm.imagePrompt.trim()
    const saved = await saveAsset()
    if (saved && isDrawnOtherwise) appToast.info(t('worlds.assetDialog.feedback.savedBesidePicture'))
    // `saveAsset` yields null when nothing was saved, so null must not be mistaken for success
    // here.
    return saved !== null
  }

  // Parsed again only when the style of the world changes, not on each keystroke in the form.
  const style = useMemo(() => parseWorldStyle(bundle.world.style), [bundle.world.style])
  // Keeps its identity until one of the listed inputs changes. A value read in `findDefaultVoice`
  // must therefore also be in the dependency list, or the drawer would go on using an old one. It
  // is passed on in create mode alone, so an existing asset gets no suggested voice from here.
  const readDefaultVoice = useCallback(
    () => findDefaultVoice({ worldId, bundle, asset, form, uploadedImage }),
    [worldId, bundle, asset, form, uploadedImage],
  )
  const customVoices = useMemo(() => listUploadedCharacterVoiceProfiles(bundle.sharedAssets), [bundle.sharedAssets])
  const isGenerating = isGenerationRunning(generation ?? {})
  // Any pending image action, a running generation or a deletion locks the style picker and
  // reaches the drawer as `actionBusy`.
  const isBusy = images.pendingAction !== undefined || isGenerating || props.deleting
  // An image waiting in the session wins over the generated one. URL and hash below both test this
  // same value, so the preview and its hash describe one picture.
  const pendingBlobHash = session?.pendingImage?.blobHash

  // A close request is passed on only while the editor is still open, which keeps a late event
  // from closing twice. `onNameErrorChange` writes to the session only when the flag really
  // changes, sparing needless updates. The status comes from the generation if there is one;
  // otherwise an asset with a preview counts as `complete` and one without as `idle`. The cancel
  // handler is left out altogether when this UI can't execute the generation.
  return (
    <AssetWorkspaceEditorDrawer
      presentation={props.presentation}
      open={session !== null}
      isCreateMode={session?.id === null}
      requestCloseRef={navigation.requestCloseRef}
      onOpenChange={(open) => !open && edited.isStillOpen() && navigation.closeAssetEditor()}
      onCloseRequestCanceled={navigation.cancelNavigation}
      worldId={worldId}
      kind={session?.kind ?? 'character'}
      asset={asset}
      form={edited.form}
      onFormChange={edited.setForm}
      nameError={session?.nameError ?? false}
      validateName={(name) => isNameAcceptable(edited, name)}
      onNameErrorChange={(nameError) => nameError !== (session?.nameError ?? false) && updateSession({ nameError })}
      previewImageUrl={pendingBlobHash ? createTovanAssetUrl(pendingBlobHash) : resolveGeneratedAssetImageUrl(asset, generation)}
      previewImageBlobHash={pendingBlobHash ?? resolveGeneratedAssetImageBlobHash(asset, generation)}
      uploadedImage={uploadedImage}
      uploadLoading={images.pendingAction === 'upload'}
      onUploadImage={images.uploadAssetImage}
      generationStatus={generation?.status ?? (asset?.previewUrl ? 'complete' : 'idle')}
      generationStartedAt={generation?.queuedAt ?? generation?.startedAt}
      generationError={generation?.generationError}
      generationErrorCode={generation?.generationErrorCode}
      generationTaskId={generation?.generationTaskId}
      generationCancellationMode={generation?.generationCancellationMode}
      generationRefundableCredits={generation?.generationRefundableCredits}
      generateLoading={isGenerating}
      onGenerateImage={run.generateAssetImage}
      {...(canDesktopUiExecuteGeneration(generation ?? {}) && { onCancelGeneration: run.cancelActiveAssetGeneration })}
      promptPreview={previewImagePrompt(edited, generationMode, locale)}
      generationPrompt={asset && !uploadedImage ? getAssetGenerationPromptDetails(asset, generation, edited.currentVersion) : null}
      generationMode={generationMode}
      onGenerationModeChange={(mode) => updateSession({ modeChoice: { mode, defaultMode } })}
      imageResolution={imageSettings.resolution}
      onImageResolutionChange={(resolution) => onImageSettingsChange({ resolution })}
      cloudModelId={imageSettings.cloudModelId}
      onCloudModelIdChange={(cloudModelId) => onImageSettingsChange({ cloudModelId })}
      generationStyleControl={
        <PromptStylePicker
          isWorldBound
          profiles={style.profiles}
          defaultProfileId={style.defaultProfileId}
          policy={session?.stylePolicy}
          disabled={isBusy}
          wheelSurfaceId={`world-asset-editor:${worldId}`}
          triggerSize="card"
          onValueChange={(value) => updateSession({ stylePolicy: updatePolicyStyle(session?.stylePolicy, value) })}
        />
      }
      generationReferenceImageUrl={visibleStoredImageUrl(edited.generationReference)}
      referenceUploadLoading={images.pendingAction === 'reference-upload' || images.pendingAction === 'reference-remove'}
      onUploadGenerationReference={images.uploadAssetGenerationReference}
      onRemoveGenerationReference={images.removeAssetGenerationReference}
      readDefaultVoice={session?.id === null ? readDefaultVoice : undefined}
      customVoiceProfiles={customVoices}
      customVoiceUploadLoading={voice.uploading}
      onVoiceProfileChange={voice.changeAssetVoice}
      onUploadCustomVoice={() => void voice.uploadCustomVoice()}
      historyOpen={session?.historyOpen ?? false}
      onHistoryOpenChange={(historyOpen) => updateSession({ historyOpen })}
      imageVersions={edited.imageVersions}
      historyLoading={images.pendingAction === 'history'}
      onActivateImageVersion={images.activateImageVersion}
      hasUnsavedChanges={edited.hasUnsavedChanges}
      onSave={save}
      canCreateCanvasNode={onAddToCanvas !== undefined}
      onCreateCanvasNode={() => asset && onAddToCanvas?.([asset])}
      onRemoveFromScript={props.onRemoveFromScript}
      isInScript={props.isInScript}
      onDelete={() => asset && props.onDelete(asset)}
      deleteLoading={props.deleting}
      actionBusy={isBusy}
    />
  )
}
