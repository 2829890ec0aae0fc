import { openTestDatabase } from './test-database'
import { WorldRepository } from './worlds/world-repository'

const SHARED = 'workspace_local_shared'

/** A migrated database with one empty world. Emptying `accessible` takes the world out of sight. */
export function openTestWorld() {
  const db = openTestDatabase()
  const accessible = [SHARED]
  const worlds = new WorldRepository(
    db,
    () => accessible,
    (id = SHARED) => ({ id, ownerId: null }),
  )
  return { db, accessible, worlds, worldId: worlds.createWorld({ name: 'Moon harbour' }).id }
}

export function testBlobHash(number: number): string {
  return `sha256:${String(number).padStart(64, '0')}`
}
