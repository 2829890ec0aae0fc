import { hashSnapshotFile, migrateCopy, withDatabaseCopy, writeDatabase } from '../database-safety'
import { CanvasDocumentRepository } from '../db'

/** The work finds the older database in the present schema at the staging path, and gets the hash of what it was before. */
export function withMigratedCopy<Result>(
  sourcePath: string,
  stagingPath: string,
  work: (snapshotSha256: string) => Result | Promise<Result>,
): Promise<Result> {
  return withDatabaseCopy(sourcePath, stagingPath, async () => {
    const snapshotSha256 = await hashSnapshotFile(stagingPath)
    migrateCopy(stagingPath)
    // Row by row, each canvas must be whole: beside another's text, what has changed in it would belong to no document.
    writeDatabase(stagingPath, (db) => new CanvasDocumentRepository(db).joinChanges())
    return work(snapshotSha256)
  })
}
