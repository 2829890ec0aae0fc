// What guarding the database costs an ordinary start, against one quick check of the same 500 MB.
// Run with `npm run bench database-start`; at most 1 is wanted.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { assertIntegrity, DatabaseMigrationRecoveryService, readDatabase, unifiedDatabasePath } from '../main/database-safety'
import { openDatabase } from '../main/db'
import { earlierStores } from '../main/earlier-stores'
import { againstAim } from './figures/against-aim'

const ROUNDS = 7
const userDataDir = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const path = unifiedDatabasePath(userDataDir)

openDatabase(path, 'migrate')
  .exec(`WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 250000)
    INSERT INTO local_settings SELECT 'filler:' || n, json_quote(hex(randomblob(950))), '2026-01-01' FROM numbers`)
  .close()

const times = { start: [] as number[], check: [] as number[] }
for (let round = 0; round < ROUNDS; round++) {
  times.start.push(await time(start))
  times.check.push(await time(() => readDatabase(path, (db) => assertIntegrity(db, 'quick_check'))))
}
const [startMs, checkMs] = [Math.min(...times.start), Math.min(...times.check)]
console.log(`a start spends ${startMs.toFixed(0)} ms, one quick check takes ${checkMs.toFixed(0)} ms: ${againstAim(startMs / checkMs, 1)}`)
rmSync(userDataDir, { recursive: true })

async function start(): Promise<void> {
  const recovery = new DatabaseMigrationRecoveryService({ userDataDir, appVersion: '1.0.0' })
  const ensureSafetyBackup = () => recovery.ensureSafetyBackup()
  await earlierStores.prepareLocalStoreFiles(userDataDir)
  await earlierStores.adoptClaimedAccountStoreAsUnified({ userDataDir })
  if (!(await recovery.migrateDatabase())) throw new Error('The database was not ready.')
  await earlierStores.normalizePriorAdoptionAssetPaths({ userDataDir, ensureSafetyBackup })
  await earlierStores.mergeDisjointLegacyStoreIfNeeded(userDataDir, ensureSafetyBackup)
  recovery.completeMigrations()
  await earlierStores.finalizeLocalStoreFilePreparation(userDataDir)
  await earlierStores.finalizeImportedAccountStoreFiles(userDataDir)
  await earlierStores.finalizeAdoptionRecoveryStoreMerge(userDataDir)
}

async function time(work: () => unknown): Promise<number> {
  const begun = performance.now()
  await work()
  return performance.now() - begun
}
