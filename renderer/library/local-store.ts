import type { TovanApi } from '#bridge/contract'
import type { Workspace } from '#schema/records/workspace'

export type LocalStore = TovanApi['localStore']

/** The requests that the page can do without the main process, too. */
type SharedRequest =
  | 'listWorlds'
  | 'getWorld'
  | 'createWorld'
  | 'updateWorld'
  | 'createCharacter'
  | 'updateCharacter'
  | 'createScene'
  | 'updateScene'
  | 'createProp'
  | 'updateProp'
  | 'attachCharacterAsset'
  | 'attachSceneAsset'
  | 'attachPropAsset'
  | 'attachWorldSharedAsset'
  | 'removeWorldAssetGenerationReference'
  | 'inspectWorldAssetReferences'
  | 'deleteWorldAssets'
  | 'undoWorldAssetDeletion'
  | 'listWorldAssetGenerationStates'
  | 'upsertWorldAssetGenerationState'
  | 'createDraftAsset'
  | 'listDraftAssets'
  | 'updateDraftAsset'
  | 'adoptProjectDraftAssets'
  | 'promoteDraftAsset'
  | 'materializeGeneratedWorldAsset'
  | 'materializeGeneratedWorldAssets'
  | 'activateWorldAssetImageVersion'
  | 'exportWorldPackage'
  | 'importWorldPackage'
  | 'storeGeneratedAsset'
  | 'importAssetFile'
  | 'createProject'
  | 'createProjectFromWorld'
  | 'renameProject'
  | 'touchProject'
  | 'setProjectActiveWorldId'
  | 'setActiveProjectId'
  | 'getCanvasDocument'
  | 'getProjectCover'
  | 'saveCanvasDocument'
  | 'selectProjectPackage'
  | 'importProjectPackage'
  | 'discardProjectPackageImportSelection'

/** Where the user's content is kept: the store of the main process, or the browser when the page runs on its own. */
export interface ContentStore extends Pick<LocalStore, SharedRequest> {
  archiveWorld(worldId: string): Promise<unknown>
  deleteProject(projectId: string): Promise<unknown>
  listWorkspaces(): Promise<Pick<Workspace, 'id' | 'kind' | 'name'>[]>
}

/** Undefined in a plain browser. */
export function localStore(): LocalStore | undefined {
  return window.tovan?.localStore
}

/** Makes the function that asks for one thing, wherever the content is. Its failures are those of the store. */
export function storeRequest<Name extends keyof ContentStore>(name: Name): ContentStore[Name] {
  type Ask = (...args: unknown[]) => Promise<unknown>
  const ask: Ask = async (...args) => {
    const store: ContentStore = localStore() ?? (await loadBrowserStore()).browserStore
    return (store[name] as Ask)(...args)
  }
  return ask as ContentStore[Name]
}

/** Only for a plain browser: the desktop program never loads it. */
export function loadBrowserStore() {
  return import('./browser-store')
}
