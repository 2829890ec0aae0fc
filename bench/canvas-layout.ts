// Arranges canvases of 2,000 nodes by themselves, against copying their documents with structuredClone.
// Run with `npm run bench canvas-layout`.
import type { CanvasDocument } from '../packages/schema/canvas/canvas-document'
import { createSmartCanvasLayout } from '../packages/interface-rules/layout/smart-layout/create-smart-canvas-layout'
import type { SmartLayoutScope } from '../packages/interface-rules/layout/smart-layout/layout-units'
import { normalizeWorkbenchDocument } from '../packages/interface-rules/canvas/normalize-canvas-document'
import { createSampleConnection, createSampleDocument, createSampleWindow } from '../packages/schema/canvas/sample-canvas'
import { createStoredProduction } from '../packages/schema/canvas/sample-production'

/**
 * An odd number, so the median is a single middle value: index 15 >> 1 = 7, the eighth of the
 * sorted times.
 */
const ROUNDS = 15
const NODES = 2000
const CANVAS = { kind: 'canvas' } as const

const production = normalizeWorkbenchDocument(createStoredProduction(NODES))
const loose = createNodes('image-generation')
const chain = createNodes('image-generation', 1)
const scripts = createNodes('script')
/**
 * Takes the nodes with an even index, 1,000 of 2,000. As positions don't follow the index, the
 * chosen ones lie scattered among the rest.
 */
const half = loose.windows.filter((_, index) => index % 2 === 0).map(({ id }) => id)

compare('productions with all their connections', production, CANVAS)
// Keeps the same nodes and connections, so the difference from the line above comes from the
// groups.
compare('productions without their groups', { ...production, groups: [] }, CANVAS)
compare('pictures without connections', loose, CANVAS)
compare('one chain from the last picture to the first', chain, CANVAS)
compare('scripts, each a production of its own', scripts, CANVAS)
compare('half of the pictures, clear of the others', loose, { kind: 'selection', windowIds: half })

/** In no order, and over each other. */
function createNodes(type: string, linkEvery = 0): CanvasDocument {
  // The remainders scatter the nodes but are the same in every run, so results can be compared.
  // Node 1 lies at 7,919 and 4,729; node 4 would be at x 31,676 and wraps to 1,676. On 30,000 by
  // 20,000 units, 2,000 nodes of 569 by 320 are bound to overlap in places.
  const windows = Array.from({ length: NODES }, (_, index) =>
    createSampleWindow({ id: `node-${index}`, type, x: (index * 7919) % 30_000, y: (index * 104_729) % 20_000, width: 569, height: 320 }),
  )
  // After slice(1) the index lags one behind the node: node-1 is paired with node-0 and node-1999
  // with node-1998, 1,999 connections in one chain. With 0 each node would be paired with itself,
  // so the list is dropped below.
  const connections = windows.slice(linkEvery).map((window, index) => createSampleConnection(window.id, `node-${index}`))
  return createSampleDocument(windows, { connections: linkEvery > 0 ? connections : [] })
}

/** Both take turns, so that whatever else the machine does slows down both. */
function compare(name: string, document: CanvasDocument, scope: SmartLayoutScope): void {
  const times = { ours: [] as number[], plain: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    times.ours.push(timeOf(() => createSmartCanvasLayout(document, scope)))
    times.plain.push(timeOf(() => structuredClone(document)))
  }
  const [oursMs, plainMs] = [median(times.ours), median(times.plain)]
  console.log(`${name.padEnd(46)} ${oursMs.toFixed(1)} ms, plain copy ${plainMs.toFixed(1)} ms: ${(oursMs / plainMs).toFixed(2)}`)
}

function timeOf(work: () => unknown): number {
  // Present only when Node runs with its garbage collector exposed. It is called before the clock
  // starts, so that garbage from the previous run is less likely to be collected during this one.
  globalThis.gc?.()
  const start = performance.now()
  work()
  return performance.now() - start
}

/**
 * Sorts the given array in place, which is fine here because compare has no more use for the
 * order. An empty array gives 0.
 */
function median(values: number[]): number {
  return values.sort((a, b) => a - b)[values.length >> 1] ?? 0
}
