/*
 * Turns the editor's current choice into an image offer by querying either the cloud account or
 * the own-key provider and its catalogue, depending on the generation mode. The queries of the
 * other mode stay disabled, and both stay so while the editor is closed. When the offer differs
 * from what the host holds, an effect reports the offered values back through the editor's
 * callbacks.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import { selectableCloudImageModels } from '#schema/generation/cloud-model-choice'
import { useI18n } from '../../foundation/texts/i18n'
import {
  byokQueryKey,
  imageModelLabel,
  type ModelOption,
  toCloudModelOption,
  useByokRoutingQuery,
  useCloudGenerationAccountQuery,
  useMediaModels,
} from '../../generation-controls'
import type { AssetEditor } from '../use-asset-editor'
import { type ImageOffer, resolveCloudImageOffer, resolveOwnKeyImageOffer } from './image-offer'

/** Reads what the chosen way of paying offers, and corrects the host's model and resolution where they aren't offered. */
export function useImageOffer(editor: AssetEditor): ImageOffer & { options: ModelOption[]; isLoading: boolean } {
  const { t } = useI18n()
  const { open, cloudModelId, imageResolution } = editor
  const isCloud = editor.generationMode === 'cloud'
  const account = useCloudGenerationAccountQuery({ enabled: open && isCloud })
  const catalogue = useMediaModels('image', open && !isCloud)
  const provider = useByokRoutingQuery({ enabled: open && !isCloud }).data?.image
  const summary = useQuery({
    queryKey: [...byokQueryKey, 'image-provider', provider],
    // React Query rejects undefined as a result, so a missing provider or bridge becomes null.
    queryFn: () => (provider && window.tovan?.byok.getProvider(provider, 'image')) ?? null,
    enabled: open && !isCloud,
  })
  const offer = isCloud
    ? resolveCloudImageOffer(account.data, cloudModelId, imageResolution)
    : resolveOwnKeyImageOffer(summary.data?.imageModel, catalogue.models, imageResolution)

  // Waits for the account, since before that the offer rests on no model list and would overwrite
  // a valid choice.
  const otherModelId = open && isCloud && account.data && offer.modelId !== cloudModelId ? offer.modelId : null
  const otherResolution = open && offer.resolution !== imageResolution ? offer.resolution : null
  // Reads the latest callbacks without making them dependencies, so the effect runs again only
  // when a correction changes. Once the host has taken the value, it is null here.
  const correct = useEffectEvent(() => {
    if (otherModelId) editor.onCloudModelIdChange?.(otherModelId)
    if (otherResolution) editor.onImageResolutionChange(otherResolution)
  })
  useEffect(() => correct(), [otherModelId, otherResolution])

  const description = t('canvas.modelSelector.descriptions.image')
  const options = isCloud
    ? selectableCloudImageModels(account.data?.imageModels).map((model) => toCloudModelOption(model, description))
    : [{ value: offer.modelId, label: imageModelLabel(offer.modelId, t), description }]
  return { ...offer, options, isLoading: isCloud && account.isLoading }
}
