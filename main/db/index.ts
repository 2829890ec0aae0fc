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
