export { LocalWorkspaceService } from './local-workspace-service'
export type { FolderOperation } from './service/public-errors'
