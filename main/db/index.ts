export { migrations } from './migration-catalogue'
export {
  assertCurrentMigrations,
  assertNoUnknownMigrations,
  runMigrations,
  validateCurrentMigrations,
  type MigrationValidation,
} from './migration-runner'
export { openDatabase, type SchemaMode } from './open-database'
export { CanvasDocumentRepository, type CanvasSaveResult } from './canvas-document-repository'
export { ProjectRepository } from './project-repository'
export { WorkspaceRepository } from './workspace-repository'
export type { WorldAssetDeletionEntry, WorldAssetDeletionSnapshot } from './world-asset-deletion'
export { WorldAssetGenerationStateRepository } from './world-asset-generation-state-repository'
export type { WorldAssetSelection } from './world-assets'
export { collectBundleBlobHashes } from './world-bundle-contents'
export { WorldRepository } from './world-repository'
