export { migrations } from './migration-catalogue'
export {
  assertCurrentMigrations,
  assertNoUnknownMigrations,
  runMigrations,
  validateCurrentMigrations,
  type MigrationValidation,
} from './migration-runner'
export { openDatabase, type SchemaMode } from './open-database'
