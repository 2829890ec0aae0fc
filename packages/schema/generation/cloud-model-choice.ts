import type { CloudImageModel, CloudScriptModel } from './cloud-account'

export const DEFAULT_CLOUD_SCRIPT_MODEL_ID = 'script-model-1'
export const DEFAULT_CLOUD_IMAGE_MODEL_ID = 'image-model-1'
export const DEFAULT_CLOUD_VIDEO_MODEL_ID = 'video-model-1'
/** For the images of characters, scenes and props. */
export const DEFAULT_CLOUD_ASSET_IMAGE_MODEL_ID: string = DEFAULT_CLOUD_IMAGE_MODEL_ID

export interface CloudModelSelection {
  cloudModelId?: string | undefined
  cloudModelSelectionSource?: 'manual' | 'default' | undefined
}

/** Those that make pictures from a prompt, not the tools for one purpose. */
export function selectableCloudImageModels(models: readonly CloudImageModel[] = []): CloudImageModel[] {
  return models.filter(({ available, targetKinds }) => available && targetKinds.length === 0)
}

export function selectableCloudScriptModels(models: readonly CloudScriptModel[] = []): CloudScriptModel[] {
  return models.filter(({ available }) => available)
}

export function resolveCloudScriptModel(
  models: readonly CloudScriptModel[] | undefined,
  selectedId?: string | null,
): CloudScriptModel | undefined {
  return preferModel(selectableCloudScriptModels(models), selectedId, DEFAULT_CLOUD_SCRIPT_MODEL_ID)
}

/** Until the catalogue is known, the selected model stays. */
export function resolveAvailableCloudAssetImageModelId(models: readonly CloudImageModel[] | undefined, selectedId?: string | null): string {
  const available = (models ?? []).filter((model) => model.available)
  // An upscaler may be listed first, but it can't draw an asset.
  const generatorsFirst = [...selectableCloudImageModels(available), ...available]
  const model = preferModel(generatorsFirst, selectedId, DEFAULT_CLOUD_ASSET_IMAGE_MODEL_ID, DEFAULT_CLOUD_IMAGE_MODEL_ID)
  return model?.id ?? (selectedId || DEFAULT_CLOUD_ASSET_IMAGE_MODEL_ID)
}

/** A model that somebody chose stays; one that came from the default follows the default. */
export function resolveScriptAssetImageModelSelection(
  selectedModelId: string | undefined,
  previous?: CloudModelSelection,
  preserved?: CloudModelSelection,
  defaultModelId = DEFAULT_CLOUD_ASSET_IMAGE_MODEL_ID,
): CloudModelSelection {
  if (preserved) return preserved
  const chosenId = selectedModelId || (previous?.cloudModelSelectionSource === 'default' ? undefined : previous?.cloudModelId)
  return { cloudModelId: chosenId || defaultModelId, cloudModelSelectionSource: chosenId ? 'manual' : 'default' }
}

/** The model of the first id that there is one for, else the first model. */
export function preferModel<Model extends { id: string }>(
  models: readonly Model[],
  ...ids: (string | null | undefined)[]
): Model | undefined {
  return ids.map((wanted) => models.find(({ id }) => id === wanted)).find(Boolean) ?? models[0]
}
