export { migrations } from './migrations/migration-catalogue'
export {
  assertCurrentMigrations,
  assertNoUnknownMigrations,
  runMigrations,
  validateCurrentMigrations,
  type MigrationValidation,
} from './migrations/migration-runner'
export { DATABASE_FILE_NAME, openDatabase, type SchemaMode } from './open-database'
export { CanvasDocumentRepository, type DocumentContent } from './canvas/canvas-document-repository'
export { deriveId, newEntityId } from './entity-id'
export { type ExistingAssetFile, findExistingAssetFiles } from './existing-asset-files'
export { readJsonObject } from './json-column'
export { ProjectRepository, type WorldProjectBinding } from './projects/project-repository'
export { WorkspaceRepository } from './workspace-repository'
export type { WorldAssetDeletionEntry, WorldAssetDeletionSnapshot } from './worlds/world-asset-deletion'
export { WorldAssetGenerationStateRepository } from './worlds/world-asset-generation-state-repository'
export { WorldRepository } from './worlds/world-repository'
export {
  AssistantHistoryRepository,
  type AssistantConversationState,
} from './conversations/assistant-history-repository'
export { CanvasMediaVersionRepository, type EarlierVideo } from './canvas/canvas-media-version-repository'
export { GenerationTaskRepository, type OperationTask } from './canvas/generation-task-repository'
export { LocalSettingsRepository } from './local-settings-repository'
export { toOwnerKey } from './owner-key'
export { AssistantJournal, BudgetExhausted } from './conversations/assistant-journal'
export { fingerprint, sha256Hex } from './content-fingerprint'
export { RemoteCommandRepository, type RemoteCommandOutboxItem } from './synced/remote-command-repository'
export { evidenceValue, isSecretKey, parseEmbeddedJson, redactSecrets, redactSignedUrls } from './secret-redaction'
export { ShotCreativeRepository } from './projects/shot-creative-repository'
export { ShotRepository } from './projects/shot-repository'
export { SkillRuntimeRepository } from './conversations/skill-runtime-repository'
export { describePacked, PACKED_BYTES, type PackedSnapshot } from './synced/packed-snapshot'
export { SyncOperationRepository } from './synced/sync-operation-repository'
export { SyncStateRepository } from './synced/sync-state-repository'
export { PulledRowRepository } from './synced/pulled-row-repository'
export { RepairQueries } from './repair-queries'
export { type CheckpointEntity, readSyncCheckpoint, rollBackSyncQueue } from './synced/sync-checkpoint'
export { pragmaTableInfo, quoteIdentifier, schemaObjectExists } from './migrations/schema-inspection'
export { timestamp, timestampAfter } from './timestamp'
export {
  readProjectProductionRows,
  listReferencePoliciesNaming,
  readSyncAssetBlobRows,
  readWorldDraftRows,
} from './synced/sync-snapshot-rows'
export { iterateLiveRows, iterateMediaVersionRows, listLiveProjectIds } from './live-content-rows'
