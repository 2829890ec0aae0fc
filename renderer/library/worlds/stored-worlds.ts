import { storeRequest } from '../local-store'

/** Without `lore` and `style`, latest change first. */
export const listStoredWorlds = storeRequest('listWorlds')
/** Null for a world that isn't there. Deleted assets are left out. */
export const getStoredWorld = storeRequest('getWorld')
export const createStoredWorld = storeRequest('createWorld')
export const updateStoredWorld = storeRequest('updateWorld')
const archiveWorld = storeRequest('archiveWorld')

export async function archiveStoredWorld(worldId: string): Promise<void> {
  await archiveWorld(worldId)
}

export const createStoredCharacter = storeRequest('createCharacter')
export const updateStoredCharacter = storeRequest('updateCharacter')
export const createStoredScene = storeRequest('createScene')
export const updateStoredScene = storeRequest('updateScene')
export const createStoredProp = storeRequest('createProp')
export const updateStoredProp = storeRequest('updateProp')
export const UPDATE_STORED_ASSET = { character: updateStoredCharacter, scene: updateStoredScene, prop: updateStoredProp }

/** Each takes the place of the image that had the role before. */
export const attachStoredCharacterAsset = storeRequest('attachCharacterAsset')
export const attachStoredSceneAsset = storeRequest('attachSceneAsset')
export const attachStoredPropAsset = storeRequest('attachPropAsset')
export const attachStoredWorldSharedAsset = storeRequest('attachWorldSharedAsset')
export const removeStoredWorldAssetGenerationReference = storeRequest('removeWorldAssetGenerationReference')

/** How much of the projects' canvases refers to these assets. */
export const inspectStoredWorldAssetReferences = storeRequest('inspectWorldAssetReferences')
export const deleteStoredWorldAssets = storeRequest('deleteWorldAssets')
export const undoStoredWorldAssetDeletion = storeRequest('undoWorldAssetDeletion')

export const listStoredWorldAssetGenerationStates = storeRequest('listWorldAssetGenerationStates')
/** Answers what is stored afterwards, which is the earlier state when the given one is older. */
export const upsertStoredWorldAssetGenerationState = storeRequest('upsertWorldAssetGenerationState')

export const listStoredWorkspaces = storeRequest('listWorkspaces')
