import type { MigrationFailureRecord } from './backup-folder'

const PROJECT_TOMBSTONE_REPAIR = 'project-tombstone-v1'

/** Some databases had this column before its migration came. The runner copes with that now, so they get one more attempt. */
export function knownAutomaticRepair(failure: MigrationFailureRecord): string | undefined {
  const applies =
    ['0032', '0033'].includes(failure.targetMigrationVersion) &&
    failure.stage === 'schema_migration' &&
    failure.errorCode === 'DATABASE_MIGRATION_FAILED' &&
    /^SqliteError: duplicate column name: deleted_at(\r?\n|$)/.test(failure.reason) &&
    failure.automaticRepairVersion !== PROJECT_TOMBSTONE_REPAIR
  return applies ? PROJECT_TOMBSTONE_REPAIR : undefined
}
