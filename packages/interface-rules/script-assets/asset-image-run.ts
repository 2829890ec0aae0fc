import { createGenerationRunId, createNewRunPatch } from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { resolveScriptAssetImageModelSelection } from '#schema/generation/cloud-model-choice'
import type { GenerationMode } from '#schema/generation/media-requests'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import { toText } from '#schema/record-reading'
import type { TextLanguage } from '#schema/text-language'
import { createScriptAssetTarget } from '../materialization/script-asset'
import { resolveScriptAssetImageResolution } from '../script-state/script-assets'
import type { AssetCard } from '#schema/canvas/world-assets/asset-card'
import { assetFormFromCard, createWorldAssetImagePrompt, getAssetGenerationReference } from '../world-assets/asset-form'

export interface ScriptAssetImageOptions {
  imageResolution?: string | undefined
  cloudModelId?: string | undefined
}

export interface ScriptAssetImageOrder extends ScriptAssetImageOptions {
  scriptWindowId: string
  generationMode: GenerationMode
  generationModeSelectionSource: 'default' | 'manual'
  defaultCloudModelId: string
  locale: TextLanguage
}

/** A queued run for an asset's node. It is written from the entity, of which the script knows only a short description. */
export function createScriptAssetImageRun(
  {
    asset,
    card,
    windowId,
    previous,
  }: { asset: GeneratedScriptAsset; card: AssetCard; windowId: string; previous: ImageGenerationData | undefined },
  order: ScriptAssetImageOrder,
): ImageGenerationData {
  const { scriptWindowId, generationMode, generationModeSelectionSource, locale } = order
  const queuedAt = new Date().toISOString()
  const form = assetFormFromCard(card)
  const reference = getAssetGenerationReference(card)
  return setFields<ImageGenerationData>({
    ...createNewRunPatch(createGenerationRunId(windowId, queuedAt), queuedAt),
    prompt:
      toText(form.finalPromptOverride) || createWorldAssetImagePrompt(card, form, { hasGenerationReference: reference !== null, locale }),
    worldId: card.dragData.worldId,
    aspectRatioId: '16:9',
    imageResolution: resolveScriptAssetImageResolution(order.imageResolution, previous?.imageResolution),
    ...{ generationMode, generationModeSelectionSource },
    ...(generationMode === 'cloud' &&
      resolveScriptAssetImageModelSelection(order.cloudModelId, previous, undefined, order.defaultCloudModelId)),
    manualReferenceImages: reference
      ? [{ id: reference.id, blobHash: reference.blobHash, label: card.name, referenceRole: card.kind }]
      : undefined,
    targetAsset: createScriptAssetTarget(asset),
    scriptAssetBinding: setFields({ scriptWindowId, assetId: asset.id, legacyDraftAssetId: asset.draftAssetId }),
  })
}
