import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { copyFolder } from '../../scripts/copy-folder.mjs'
import { openTestStore } from '../store/test-store'
import { createRandom, TestDrive } from './test-drive'
import { newFolder, openTestFolder, startService, textNode } from './test-folder'

const SEEDS = [2, 4, 7]
const ROUNDS = 3
const STEPS = 25

/** Two computers with a folder each, and the drive that keeps both the same. */
async function openStudios(seed: number) {
  const random = createRandom(seed)
  const first = await openTestFolder()
  await first.save(textNode('start', 'start'))
  const root = newFolder()
  copyFolder(first.root, root, { preserveTimestamps: true })
  const drive = new TestDrive([first.root, root], random)
  const store = openTestStore()
  const service = await startService(store)
  await service.selectRoot(root)
  // The studios wait for what may be still on its way.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  onTestFinished(() => void vi.useRealTimers())
  const studios = [first, { store, service, root }].map((studio) => ({
    ...studio,
    nodes: () => toList(studio.store.canvas.getCanvasDocument(first.projectId)?.windows).map(toRecord),
    lines: () => toList(studio.store.canvas.getCanvasDocument(first.projectId)?.connections).map(toRecord),
    save: (windows: JsonRecord[], connections: JsonRecord[]) =>
      studio.service.saveCanvasDocument(first.projectId, { windows, connections }),
  }))
  const settle = async () => {
    for (let calm = 0; calm < 3; calm++) {
      while (drive.step()) calm = 0
      for (const { service } of studios) expect(await service.rescan()).toMatchObject({ message: null })
      vi.setSystemTime(Date.now() + 61_000)
    }
  }
  await settle()
  return { random, studios, drive, settle }
}

for (const seed of SEEDS) {
  test(`what one of two computers does reaches the other whole, in whatever order a cloud drive brings the files (${seed})`, async () => {
    const { random, studios, drive, settle } = await openStudios(seed)
    let count = 0
    for (let round = 0; round < ROUNDS; round++) {
      const writer = studios[random(2)]!
      const edit = () => {
        const [nodes, lines] = [writer.nodes(), writer.lines()]
        const node = nodes[random(nodes.length)]
        const [choice, id] = [random(5), `node ${++count}`]
        const change = (changed: JsonRecord) => nodes.map((other) => (other === node ? { ...node, ...changed } : other))
        if (choice === 0 && node) {
          const isKept = (line: JsonRecord) => line.fromWindowId !== node.id && line.toWindowId !== node.id
          writer.save(
            nodes.filter((other) => other !== node),
            lines.filter(isKept),
          )
        } else if (choice === 1 && node) writer.save(change({ title: id }), lines)
        else if (choice === 2 && node) {
          const field = node.type === 'text-editor' ? 'text' : 'prompt'
          writer.save(change({ data: { ...toRecord(node.data), [field]: `Rain ${count}` } }), lines)
        } else {
          const added = random(2) ? textNode(id, id) : { id, type: 'image-generation', title: id, data: { prompt: id } }
          writer.save([...nodes, added], node ? [...lines, { id, fromWindowId: node.id, toWindowId: id }] : lines)
        }
      }
      for (let step = 0; step < STEPS; step++) {
        vi.setSystemTime(Date.now() + 10)
        const chance = random(10)
        if (chance < 2) edit()
        else if (chance < 7) drive.step()
        else await studios[random(2)]!.service.rescan()
      }
      const made = [writer.nodes(), writer.lines()]
      await settle()
      for (const { nodes, lines, root } of studios) {
        expect([nodes(), lines()]).toEqual(made)
        const texts = readdirSync(join(root, 'local/Pilot.project')).filter((name) => name.endsWith('.md'))
        expect(texts).toHaveLength(nodes().filter(({ type }) => toText(type) === 'text-editor').length)
      }
    }
  })
}
