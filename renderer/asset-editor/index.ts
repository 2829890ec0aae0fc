export type { AssetWorkspaceEditorDrawerProps } from './editor-props'
export { AssetWorkspaceEditorDrawer } from './asset-workspace-editor-drawer'
export { useAssetWorkspaceForm } from './use-asset-workspace-form'
