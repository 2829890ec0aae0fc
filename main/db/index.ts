export { migrations } from './migration-catalogue'
export {
  assertCurrentMigrations,
  assertNoUnknownMigrations,
  runMigrations,
  validateCurrentMigrations,
  type MigrationValidation,
} from './migration-runner'
export { openDatabase, type SchemaMode } from './open-database'
export { CanvasDocumentRepository } from './canvas-document-repository'
export { newEntityId } from './entity-id'
export { type ExistingAssetFile, findExistingAssetFiles } from './existing-asset-files'
export { readJsonObject } from './json-column'
export { ProjectRepository, type WorldProjectBinding } from './project-repository'
export { WorkspaceRepository } from './workspace-repository'
export type { WorldAssetDeletionEntry, WorldAssetDeletionSnapshot } from './world-asset-deletion'
export { WorldAssetGenerationStateRepository } from './world-asset-generation-state-repository'
export { WorldRepository } from './world-repository'
export {
  AssistantHistoryRepository,
  type AssistantConversationState,
} from './assistant-history-repository'
export { CanvasMediaVersionRepository } from './canvas-media-version-repository'
export { GenerationTaskRepository, type OperationTask } from './generation-task-repository'
export { LocalSettingsRepository } from './local-settings-repository'
export { toOwnerKey } from './owner-key'
export { AssistantJournal } from './assistant-journal'
export { fingerprint, sha256Hex } from './content-fingerprint'
export { RemoteCommandRepository, type RemoteCommandOutboxItem } from './remote-command-repository'
export { evidenceValue, isSecretKey, parseEmbeddedJson, redactSecrets, redactSignedUrls } from './secret-redaction'
export { ShotCreativeRepository } from './shot-creative-repository'
export { ShotRepository } from './shot-repository'
export { SkillRuntimeRepository } from './skill-runtime-repository'
export { SyncOperationRepository } from './sync-operation-repository'
export { SyncStateRepository } from './sync-state-repository'
export { PulledRowRepository } from './pulled-row-repository'
export { RepairQueries } from './repair-queries'
export { type CheckpointEntity, readSyncCheckpoint, rollBackSyncQueue } from './sync-checkpoint'
export { pragmaTableInfo, quoteIdentifier, schemaObjectExists } from './schema-inspection'
export { timestamp } from './timestamp'
export { readProjectProductionRows, readSyncAssetBlobRows, readWorldDraftRows } from './sync-snapshot-rows'
export { iterateLiveRows, iterateMediaVersionRows, listLiveProjectIds } from './live-content-rows'
