import { localStore, storeRequest } from '../local-store'

/** The next image of the same canvas node takes the place of the last one. */
export const createStoredDraftAsset = storeRequest('createDraftAsset')
export const listStoredDraftAssets = storeRequest('listDraftAssets')
export const adoptStoredProjectDraftAssets = storeRequest('adoptProjectDraftAssets')

export const updateStoredDraftAsset: ReturnType<typeof storeRequest<'updateDraftAsset'>> = async (draftAssetId, patch) => {
  const store = localStore()
  if (store && !store.updateDraftAsset) {
    throw new Error('Draft asset update API is unavailable. Restart the desktop app to refresh preload APIs.')
  }
  return updateDraftAsset(draftAssetId, patch)
}
const updateDraftAsset = storeRequest('updateDraftAsset')

/** Makes a character, scene, prop or style reference out of the draft. */
export const promoteStoredDraftAsset = storeRequest('promoteDraftAsset')
/** Makes an image, and what is told with it, the canonical one of a character, scene or prop, which it creates when there is none. */
export const materializeStoredGeneratedWorldAsset = storeRequest('materializeGeneratedWorldAsset')
/** Shows an earlier image of an asset again. */
export const activateStoredWorldAssetImageVersion = storeRequest('activateWorldAssetImageVersion')
