export { VolcengineCharacterAssetManager } from './character-asset-manager'
export { volcengineAssetRequests } from './character-asset-requests'
export type { CharacterAssetDeps } from './character-registrar'
