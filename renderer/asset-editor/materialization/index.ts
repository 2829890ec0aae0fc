export { scriptAssetMaterialization } from './script-asset-materialization'
export { storeWorldAsset } from './store-world-asset'
export { textAssetMaterialization } from './text-asset-materialization'
