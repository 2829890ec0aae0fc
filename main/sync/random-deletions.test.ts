/*
 * Random work on three devices, with syncs that may be cut, checks that deleted and restored
 * projects and worlds end up the same everywhere. The choices come from one seeded generator, so a
 * seed repeats its draws. During a round, steps change one device's store and note in touched what
 * that device made of the entity. Then settle syncs all devices, and their lists, the links from
 * projects to worlds and the notes are compared. The next round goes on from that state.
 */
import { expect, test } from 'vitest'
import { createRandom, openTestDevices, type TestDevice } from './test-devices'

const SEEDS = [1, 2, 3]
const ROUNDS = 3
const STEPS = 30

/** Projects or worlds, each with a text. */
interface Kind {
  table: string
  list: (device: TestDevice) => Map<string, string>
  create: (device: TestDevice, text: string) => string
  write: (device: TestDevice, id: string, text: string) => unknown
  remove: (device: TestDevice, id: string) => unknown
  restore: (device: TestDevice, id: string) => unknown
}

const worlds: Kind = {
  table: 'worlds',
  // String() turns a missing text into the word 'undefined', so null stays free to mean a deletion
  // in touched.
  list: ({ store }) => new Map(store.worlds.listWorlds().map(({ id }) => [id, String(store.worlds.getWorld(id)!.world.lore?.text)])),
  create: ({ store }, text) => store.worlds.createWorld({ name: `World ${text}`, lore: { text } }).id,
  write: ({ store }, id, text) => store.worlds.updateWorld(id, { lore: { text } }),
  remove: ({ store }, id) => store.worldArchive.archiveWorld(id),
  restore: ({ store }, id) => store.worldArchive.restoreArchivedWorld(id),
}

for (const seed of SEEDS) {
  test(`three devices that delete and restore projects and Worlds lose none, and get back none by itself (${seed})`, async () => {
    const random = createRandom(seed * 7919)
    // An empty list gives index 0 and so undefined, which the steps below take as nothing to work
    // on.
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]
    const { cloud, count, home, studio, openDevice } = await openTestDevices()
    const devices = [home, studio, await openDevice()]
    const worldOf = new Map<string, string | undefined>()
    const projects: Kind = {
      table: 'projects',
      list: ({ store }) => new Map(store.projects.listProjects().map(({ id }) => [id, String(store.canvas.getCanvasDocument(id)?.text)])),
      create(device, text) {
        const { store } = device
        const worldId = pick([...worlds.list(device).keys()])
        const { id } = worldId ? store.projects.createProjectFromWorld(text, worldId) : store.projects.createProject(text)
        worldOf.set(id, worldId)
        store.canvas.saveCanvasDocument(id, { text })
        return id
      },
      write: ({ store }, id, text) => store.canvas.saveCanvasDocument(id, { text }),
      remove: ({ store }, id) => store.projects.archiveProjectForRecycleBin(id),
      restore: ({ store }, id) =>
        store.projects.restoreExternallyDeletedProject(id, store.repositories.projects.getIncludingDeleted(id)!.workspaceId),
    }
    const settle = async () => {
      // A fault that is still to come cuts one of these.
      for (let run = 0; run < 4; run++) for (const device of devices) await device.sync().catch(() => {})
    }
    for (let round = 0; round < ROUNDS; round++) {
      /** What each device last made of it in this round, null for a deletion. */
      const touched = new Map<string, { kind: Kind; texts: Map<TestDevice, string | null> }>()
      for (let step = 0; step < STEPS; step++) {
        const [device, kind, text, chance] = [pick(devices)!, pick([worlds, projects])!, `${seed} ${round} ${step}`, random()]
        const known = pick([...kind.list(device).keys()])
        // The lists leave out what is deleted, so the ids to restore come from the table itself.
        const deleted = device.store.db.prepare<[], string>(`SELECT id FROM ${kind.table} WHERE deleted_at IS NOT NULL ORDER BY created_at`)
        const gone = pick(deleted.pluck().all())
        let id = known
        // Of the draws, 0.2 go to syncing, 0.15 to creating, 0.25 to writing, 0.2 to deleting and
        // 0.2 to restoring.
        if (chance < 0.2) {
          // In every second round they work apart all the time.
          if (round % 2 === 1) continue
          if (random() < 0.3) cloud.faults.at('sync-push', { kind: 'cut', when: pick(['before', 'after'])! })
          await device.sync(random() < 0.7).catch(() => {})
          continue
        }
        if (chance < 0.35 || !known) id = kind.create(device, text)
        else if (chance < 0.6) kind.write(device, known, text)
        else if (chance < 0.8) kind.remove(device, known)
        else if (gone) kind.restore(device, (id = gone))
        else continue
        const { texts } = touched.get(id!) ?? touched.set(id!, { kind, texts: new Map() }).get(id!)!
        // Read back after the change, so a deletion becomes null. A later step on the same device
        // replaces it: written, then deleted, counts as deleted.
        texts.set(device, kind.list(device).get(id!) ?? null)
      }
      await settle()
      const pushes = count('sync-push')
      await settle()

      // Devices that agree have nothing left to send. More pushes here would mean that they keep
      // answering each other.
      expect(count('sync-push')).toBe(pushes)
      for (const device of devices) {
        for (const kind of [worlds, projects]) expect(kind.list(device)).toEqual(kind.list(home))
        for (const { id, activeWorldId } of device.store.projects.listProjects()) {
          const worldId = worldOf.get(id)
          // The link must be back once a deleted world is restored, and null while it is gone. The
          // id stands on both sides so that a failure names the project.
          expect([id, activeWorldId]).toEqual([id, worldId && worlds.list(device).has(worldId) ? worldId : null])
        }
      }
      for (const [id, { kind, texts }] of touched) {
        const made = [...texts.values()]
        const text = kind.list(home).get(id) ?? null
        // If one device touched it, its last word holds, even a deletion. If several did and none
        // deleted it, it must still exist, with whichever text. A mix such as '1 0 4' and null may
        // end either way.
        if (made.length === 1) expect([id, text]).toEqual([id, made[0]])
        else if (!made.includes(null)) expect([id, text]).not.toEqual([id, null])
      }
    }
  })
}
