export { scriptAssetMaterialization } from './script-asset-materialization'
export { textAssetMaterialization } from './text-asset-materialization'
