export { scriptAssetMaterialization } from './script-asset-materialization'
export { completeWorldAsset, storeWorldAsset } from './store-world-asset'
export { textAssetMaterialization } from './text-asset-materialization'
