import { storeRequest } from '../local-store'

/** The next image of the same canvas node takes the place of the last one. */
export const createStoredDraftAsset = storeRequest('createDraftAsset')
export const listStoredDraftAssets = storeRequest('listDraftAssets')
export const adoptStoredProjectDraftAssets = storeRequest('adoptProjectDraftAssets')
export const updateStoredDraftAsset = storeRequest('updateDraftAsset')

/** Makes a character, scene, prop or style reference out of the draft. */
export const promoteStoredDraftAsset = storeRequest('promoteDraftAsset')
/** Makes an image, and what is told with it, the canonical one of a character, scene or prop, which it creates when there is none. */
export const materializeStoredGeneratedWorldAsset = storeRequest('materializeGeneratedWorldAsset')
export const materializeStoredGeneratedWorldAssets = storeRequest('materializeGeneratedWorldAssets')
/** Shows an earlier image of an asset again. */
export const activateStoredWorldAssetImageVersion = storeRequest('activateWorldAssetImageVersion')
