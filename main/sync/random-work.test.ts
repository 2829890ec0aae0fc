/*
 * Two devices edit the same project and world at random, sync now and then over a line that may be
 * cut, and must lose no work. Canvas nodes, shots and scenes sit behind one interface, so the
 * steps treat them alike. Comparing a list before and after a step shows what the device itself
 * changed. When a round ends, both devices sync in turn, and the merged lists are held against
 * those notes.
 */
import { expect, test } from 'vitest'
import { type JsonRecord, readString, toList, toRecord, toText } from '#schema/record-reading'
import { createRandom, shareProject, type TestDevice } from './test-devices'

const SEEDS = [1, 2, 3, 4, 5, 6]
const ROUNDS = 3
const STEPS = 40

/** Something of which a project or world has several, each with a text. */
interface Kind {
  list: (device: TestDevice) => Map<string, string>
  add: (device: TestDevice, text: string) => void
  write: (device: TestDevice, id: string, text: string) => void
  remove: (device: TestDevice, id: string) => void
}

function createKinds(projectId: string, worldId: string, episodeId: string): Kind[] {
  const toTexts = (entries: readonly { id: string; text: string }[]) => new Map(entries.map(({ id, text }) => [id, text]))
  const nodesOf = ({ store }: TestDevice) => toList(store.canvas.getCanvasDocument(projectId)?.windows).map(toRecord)
  // Saving replaces the whole list of windows, so a change to one node also writes back this
  // device's view of the others. The merge has to tell the two apart.
  const save = ({ store }: TestDevice, windows: JsonRecord[]) => store.canvas.saveCanvasDocument(projectId, { windows })
  const toNode = (id: string, text: string) => ({ id, type: 'text-editor', data: { text } })
  return [
    {
      list: (device) => toTexts(nodesOf(device).map(({ id, data }) => ({ id: toText(id), text: readString(data, 'text') ?? '' }))),
      // The text holds seed, round and step, so an id such as 'node 2 0 17' can't clash with one
      // from the other device.
      add: (device, text) => save(device, [...nodesOf(device), toNode(`node ${text}`, text)]),
      write: (device, id, text) =>
        save(
          device,
          nodesOf(device).map((node) => (node.id === id ? toNode(id, text) : node)),
        ),
      remove: (device, id) =>
        save(
          device,
          nodesOf(device).filter((node) => node.id !== id),
        ),
    },
    {
      list: ({ store }) => toTexts(store.production.listShots(episodeId).map(({ id, prompt }) => ({ id, text: prompt }))),
      // The index is the current number of shots. Two devices that both have two shots each add
      // theirs at index 2, and both must survive the merge.
      add: ({ store }, prompt) => store.production.createShot(episodeId, { index: store.production.listShots(episodeId).length, prompt }),
      write: ({ store }, id, prompt) => store.production.updateShot(id, { prompt }),
      remove: ({ store }, id) => store.production.deleteShot(id),
    },
    {
      list: ({ store }) => toTexts(store.worlds.getWorld(worldId)!.scenes.map(({ id, description }) => ({ id, text: description ?? '' }))),
      add: ({ store }, description) => store.worlds.createScene(worldId, { name: description, description }),
      write: ({ store }, id, description) => store.worlds.updateScene(id, { description }),
      remove: ({ store }, id) => store.worlds.deleteScene(id),
    },
  ]
}

for (const seed of SEEDS) {
  test(`two devices that work apart and lose their line lose no work (${seed})`, async () => {
    // Devices, kinds, actions and faults draw from this one sequence. An additional draw anywhere
    // shifts all later ones and changes what a seed tests.
    const random = createRandom(seed)
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]
    const { cloud, home, studio, id, worldId, episodeId } = await shareProject()
    const devices = [home, studio]
    const kinds = createKinds(id, worldId, episodeId)
    for (let round = 0; round < ROUNDS; round += 1) {
      /** Of each thing that was touched in this round: what each device last made of it, null for a deletion. */
      const touched = new Map<string, { kind: Kind; texts: Map<TestDevice, string | null> }>()
      for (let step = 0; step < STEPS; step += 1) {
        const [device, kind, text] = [pick(devices)!, pick(kinds)!, `${seed} ${round} ${step}`]
        const before = kind.list(device)
        const known = pick([...before.keys()])
        // Below 0.1 the device syncs, up to 0.4 it adds, up to 0.85 it writes and above that it
        // deletes. With nothing to write or delete, it adds.
        const chance = random()
        if (chance < 0.1) {
          if (random() < 0.4) cloud.faults.at('sync-push', { kind: 'cut', when: pick(['before', 'after'])! })
          await device.sync(random() < 0.7).catch(() => {})
        } else if (chance < 0.4 || !known) kind.add(device, text)
        else if (chance < 0.85) kind.write(device, known, text)
        else kind.remove(device, known)
        const after = kind.list(device)
        // What a sync brings in is the other device's work, so those steps leave no note.
        // Otherwise it would count as made by both.
        for (const key of chance < 0.1 ? [] : new Set([...before.keys(), ...after.keys()])) {
          if (before.get(key) === after.get(key)) continue
          const { texts } = touched.get(key) ?? touched.set(key, { kind, texts: new Map() }).get(key)!
          texts.set(device, after.get(key) ?? null)
        }
      }
      // A fault that is still to come cuts one of these.
      for (const device of [home, studio, home, studio, home]) await device.sync().catch(() => {})

      for (const kind of kinds) expect(kind.list(studio)).toEqual(kind.list(home))
      for (const [key, { kind, texts }] of touched) {
        const made = [...texts.values()]
        const text = kind.list(home).get(key) ?? null
        // If one device touched it, its result must stand exactly, even a deletion. If both wrote,
        // each part of the text must be one of theirs: for '1 0 4' and '1 0 9', either alone
        // passes, and so do both with a blank line between. A text from an earlier round fails,
        // and so does a missing entry.
        if (made.length === 1) expect([key, text]).toEqual([key, made[0]])
        // Two descriptions of a place stand one below the other.
        else if (!made.includes(null)) expect(made).toEqual(expect.arrayContaining(text!.split('\n\n')))
      }
    }
  })
}
