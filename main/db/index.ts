export { runMigrations } from './migration-runner'
