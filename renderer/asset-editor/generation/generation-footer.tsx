/*
 * Gathers the choices for the next image and starts it. useImageOffer turns the editor's state
 * into the models, resolutions and price on offer, and the controls here display that and report
 * changes to the editor. The start button depends on two things: whether the editor has all it
 * needs, and whether the offer can be used. While a run is under way that can be cancelled, the
 * cancel button takes its place.
 */
import { Brush, ImagePlus } from 'lucide-react'
import { cloudOriginalCredits, isCloudModelDiscounted } from '#schema/generation/credit-pricing'
import { IMAGE_BATCH_MODEL_ID } from '#schema/generation/image-batch'
import type { ImageResolutionId } from '#schema/generation/resolutions'
import { Button, Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../foundation/controls'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import {
  CreditRechargeButton,
  GenerationCreditCost,
  GenerationModeSwitch,
  isInsufficientCreditsError,
  ModelSelector,
} from '../../generation-controls'
import type { AssetEditor } from '../use-asset-editor'
import { CancelRunButton } from './cancel-run-button'
import type { ImageOffer } from './image-offer'
import { useImageOffer } from './use-image-offer'

/** How the next image is made, what it costs, and the button that starts it. */
export function GenerationFooter({ editor }: { editor: AssetEditor }) {
  const { t } = useI18n()
  const offer = useImageOffer(editor)
  const { pricedModel, lacksCredits } = offer
  const isCloud = editor.generationMode === 'cloud'
  const modelLabel = t('canvas.modelSelector.label')
  // Undefined when the chosen model is not among the options. The selector then gets an empty
  // value, and its tooltip only the general label.
  const modelName = offer.options.find(({ value }) => value === offer.modelId)?.label
  // Adds the failure of a finished attempt to the shortage that the offer itself reports; either
  // one brings up the recharge notice. It counts only in cloud mode, so it goes away when the user
  // switches.
  const failedForCredits = isCloud && isInsufficientCreditsError({ code: editor.generationErrorCode, message: editor.generationError })
  // The cost stands apart only for a discounted model, where the original price belongs beside it,
  // and for the batch model, whose button text names no price. Otherwise the price is in the
  // button. Cloud mode also needs a priced model that is available, and only there is a model id
  // handed to generate. The resolution shown is that of the offer, which need not be the editor's
  // own setting.
  return (
    <div className="flex min-w-0 flex-1 flex-wrap items-center gap-2">
      <GenerationModeSwitch
        variant="filled"
        adaptiveWidth
        mode={editor.generationMode}
        disabled={editor.actionBusy || editor.isGenerating}
        onModeChange={editor.onGenerationModeChange}
      />
      <ModelSelector
        mode={isCloud && editor.onCloudModelIdChange ? 'select' : 'readOnly'}
        density="compact"
        variant="filled"
        value={modelName ? offer.modelId : ''}
        options={offer.options}
        loading={offer.isLoading}
        disabled={isCloud && (editor.isLocked || editor.generateLoading)}
        ariaLabel={modelLabel}
        tooltip={[modelLabel, modelName].filter(Boolean).join(' · ')}
        onValueChange={editor.onCloudModelIdChange}
      />
      {isCloud && (
        <Select
          value={offer.resolution}
          disabled={editor.isLocked}
          onValueChange={(id) => editor.onImageResolutionChange(id as ImageResolutionId)}
        >
          <SelectTrigger aria-label={t('worlds.assetDialog.actions.imageResolution')} className="w-auto">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {offer.resolutions.map((resolution) => (
              <SelectItem key={resolution} value={resolution}>
                {resolution}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      )}
      <div className="ml-auto flex items-center gap-2">
        {(isCloudModelDiscounted(pricedModel) || pricedModel?.id === IMAGE_BATCH_MODEL_ID) && (
          <GenerationCreditCost
            credits={offer.credits}
            insufficient={lacksCredits}
            model={pricedModel}
            originalCredits={cloudOriginalCredits(pricedModel, offer.resolution)}
          />
        )}
        {editor.isGenerating && editor.onCancelGeneration ? (
          <CancelRunButton editor={editor} />
        ) : (
          <Button
            type="button"
            iconLeft={editor.refinement.current ? <Brush /> : <ImagePlus />}
            disabled={!isReadyToGenerate(editor) || lacksCredits || (isCloud && !pricedModel?.available)}
            loading={editor.generateLoading}
            onClick={() => void editor.generate(isCloud ? offer.modelId : undefined)}
          >
            {nameGenerateButton(editor, offer, t)}
          </Button>
        )}
      </div>
      {(lacksCredits || failedForCredits) && (
        <p role="alert" className="flex w-full items-center justify-end gap-2 text-xs text-fg-danger">
          {t('canvas.prompt.disabled.insufficientCredits')}
          <CreditRechargeButton />
        </p>
      )}
    </div>
  )
}

/**
 * Covers what the editor must have in any mode; credits and the model are checked at the button.
 */
function isReadyToGenerate(editor: AssetEditor): boolean {
  // With the prompt hidden, the user can only fill in the description, so that is the text which
  // must not be blank.
  const input = editor.isPromptHidden ? editor.form.visualDescription : editor.prompt
  // In create mode there is no asset yet, but a name is enough, because generating saves first.
  const hasAsset = editor.name !== '' && (Boolean(editor.asset) || editor.isCreateMode)
  // Text of blanks alone counts as empty.
  return hasAsset && input.trim() !== '' && !editor.isPromptTooLong && !editor.isLocked && !editor.assetActionsDisabled
}

/**
 * The first case that fits wins: refinement, then a mode other than cloud, then the batch model,
 * then the price.
 */
function nameGenerateButton(editor: AssetEditor, { credits, pricedModel }: ImageOffer, t: Translate): string {
  if (editor.refinement.current) {
    // An unknown price adds nothing, so the button still has its plain name. The price text is
    // appended without a space, so any gap must come from the text itself.
    const price = credits === undefined ? '' : interpolateMessage(t('worlds.assetDialog.refine.credits'), { credits })
    return t('worlds.assetDialog.refine.start') + price
  }
  if (editor.generationMode !== 'cloud') return t('worlds.assetDialog.actions.generateImage')
  // Only the wording depends on whether an image is there.
  if (pricedModel?.id === IMAGE_BATCH_MODEL_ID) return t(editor.previewImageUrl ? 'imageBatch.regenerate' : 'imageBatch.generate')
  // Compared with undefined and not by truthiness, so a price of 0 is still shown as 0 credits,
  // and only an unknown one gets the text about missing pricing.
  return credits === undefined
    ? t('worlds.assetDialog.actions.generateImagePricingUnavailable')
    : interpolateMessage(t('worlds.assetDialog.actions.generateImageWithCredits'), { credits })
}
