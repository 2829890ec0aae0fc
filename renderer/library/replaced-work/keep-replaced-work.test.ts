import { expect, test, vi } from 'vitest'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { provideLocalStore } from '../test-bridge'
import { followHistoryStep, keepReplacedWork } from './keep-replaced-work'

const write = (...prompts: string[]) => ({
  script: createSampleScript(prompts.map((finalPrompt, at) => createSampleShot({ id: `${at + 1}`, index: at + 1, finalPrompt }))),
})

function openRecycleBin(): Set<string> {
  const items = new Set<string>()
  provideLocalStore({
    async keepReplacedWork() {
      const id = crypto.randomUUID()
      items.add(id)
      return id
    },
    async removeLocalRecycleBinItems({ itemIds }) {
      for (const id of itemIds) items.delete(id)
      return { items: [], failures: [] }
    },
  })
  return items
}

test.each<[type: string, deletedShotId: string | undefined, states: CanvasWindow['data'][]]>([
  ['text-editor', undefined, [{ text: 'Mi' }, { text: 'Mine' }, { text: 'Imported' }, { text: 'Imported, and more' }]],
  ['script', '2', [write('Pier', 'Sto'), write('Pier', 'Storm'), write('Pier'), write('The pier')]],
])(
  'what was replaced in a %s leaves the recycle bin with the undo of just that, and is there again after its redo',
  async (type, ...kept) => {
    const [deletedShotId, states] = kept
    const items = openRecycleBin()
    const keeper = { t: (key: string) => key, project: { id: type } }
    const documents = states.map((data) => createSampleDocument([createSampleWindow({ id: 'node', type, data })]))
    keepReplacedWork(keeper, documents[1]!.windows[0], deletedShotId)
    for (const [from, to, count] of [
      [3, 2, 1],
      [2, 1, 0],
      [1, 0, 0],
      [0, 1, 0],
      [1, 2, 1],
      [2, 1, 0],
    ] as const) {
      followHistoryStep(keeper, to < from ? 'undo' : 'redo', documents[from]!, documents[to]!)
      await vi.waitFor(() => expect(items.size).toBe(count))
    }
  },
)

test('a text that is replaced twice has an item for each time, and an undo takes only its own', async () => {
  const items = openRecycleBin()
  const keeper = { t: (key: string) => key, project: { id: 'twice' } }
  const [mine, first, second] = ['Mine', 'First', 'Second'].map((text) =>
    createSampleDocument([createSampleWindow({ id: 'node', type: 'text-editor', data: { text } })]),
  )
  const replace = () => keepReplacedWork(keeper, mine!.windows[0])
  const expectItems = (count: number) => vi.waitFor(() => expect(items.size).toBe(count))
  replace()
  // Written once more by hand, and replaced by another.
  replace()
  await expectItems(2)
  followHistoryStep(keeper, 'undo', second!, mine!)
  await expectItems(1)
  followHistoryStep(keeper, 'undo', mine!, first!)
  followHistoryStep(keeper, 'undo', first!, mine!)
  await expectItems(0)
  followHistoryStep(keeper, 'redo', mine!, first!)
  await expectItems(1)
})
