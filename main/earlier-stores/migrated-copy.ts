import { hashSnapshotFile, migrateCopy, withDatabaseCopy } from '../database-safety'

/** The work finds the older database in the present schema at the staging path, and gets the hash of what it was before. */
export function withMigratedCopy<Result>(
  sourcePath: string,
  stagingPath: string,
  work: (snapshotSha256: string) => Result | Promise<Result>,
): Promise<Result> {
  return withDatabaseCopy(sourcePath, stagingPath, async () => {
    const snapshotSha256 = await hashSnapshotFile(stagingPath)
    migrateCopy(stagingPath)
    return work(snapshotSha256)
  })
}
