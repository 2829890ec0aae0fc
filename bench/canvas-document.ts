// Opens, merges and undoes changes of a production of 2,000 nodes, against copying its document with structuredClone.
// Run with `npm run bench canvas-document`.
import { CanvasHistoryManager } from '../packages/interface-rules/canvas/canvas-history-manager'
import { recordedCanvasHistoryCommit } from '../packages/schema/canvas/canvas-history-commit'
import { findShortCanvasChanges } from '../packages/schema/canvas/canvas-changes'
import type { CanvasDocument } from '../packages/schema/canvas/canvas-document'
import { resolveCanvasConnectionCandidate } from '../packages/interface-rules/canvas/connection-rules'
import { mergeCanvasDocuments } from '../packages/schema/canvas/merge-canvas-documents'
import { normalizeWorkbenchDocument } from '../packages/interface-rules/canvas/normalize-canvas-document'
import { createStoredProduction } from '../packages/schema/canvas/sample-production'
import { settleCanvasDocument } from '../packages/schema/canvas/settle-canvas-document'

const ROUNDS = 40

const open = (document: CanvasDocument) => normalizeWorkbenchDocument(document)
// The first two openings connect the videos with their characters.
const stored = open(open(createStoredProduction(2000)))
const text = JSON.stringify(stored)
const load = () => JSON.parse(text) as CanvasDocument
// Every script has a node for the same two characters, and each of these nodes is connected with every video.
const sharing = JSON.stringify(open(open(JSON.parse(text.replace(/script-\d+-entity-/g, 'entity-')))))
console.log(`${stored.windows.length} nodes, ${stored.connections.length} connections, ${(text.length / 2 ** 20).toFixed(1)} MB`)

// A document that comes from the store shares nothing with the one on the page.
const base = load()
const moveEvery = (document: CanvasDocument, step: number): CanvasDocument => ({
  ...document,
  windows: document.windows.map((window, index) => (index % step === 0 ? { ...window, x: window.x + 10 } : window)),
})
const moved = moveEvery(base, 2)
const others = moveEvery(load(), 3)
const dragged = moveEvery(base, 2000)

compare(
  'open',
  () => normalizeWorkbenchDocument(load()),
  () => structuredClone(load()),
)
compare(
  'open with characters that all scripts share',
  () => normalizeWorkbenchDocument(JSON.parse(sharing)),
  () => structuredClone(JSON.parse(sharing)),
)
compare('merge changes of 1,000 and 667 nodes', () => mergeCanvasDocuments(base, moved, others))
compare('merge a dragged node', () => mergeCanvasDocuments(base, dragged, others))
compare('follow the connections after an edit', () => settleCanvasDocument(dragged, base))
const revised = {
  ...base,
  windows: base.windows.map((window) =>
    window.type === 'video-generation'
      ? { ...window, data: { ...window.data, referencePolicy: { characterRefs: [], propRefs: [] } } }
      : window,
  ),
}
compare('tell the store of another reference in every clip', () => JSON.stringify(findShortCanvasChanges(base, revised)))
compare('record and undo the move of 1,000 nodes', () => {
  const history = new CanvasHistoryManager()
  history.record(base, moved, recordedCanvasHistoryCommit('selection.move'))
  return history.undo(moved)
})
compare('judge every node as the end of a connection', () =>
  base.windows.map(({ id }) =>
    resolveCanvasConnectionCandidate({ document: base, anchorWindowId: 'picture-0-0', candidateWindowId: id, direction: 'outgoing' }),
  ),
)

/** Both take turns, so that whatever else the machine does slows down both. */
function compare(name: string, ours: () => unknown, plain: () => unknown = () => structuredClone(base)): void {
  const times = { ours: [] as number[], plain: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    times.ours.push(timeOf(ours))
    times.plain.push(timeOf(plain))
  }
  const [oursMs, plainMs] = [median(times.ours), median(times.plain)]
  console.log(`${name.padEnd(46)} ${oursMs.toFixed(2)} ms, plain copy ${plainMs.toFixed(2)} ms: ${(oursMs / plainMs).toFixed(2)}`)
}

function timeOf(work: () => unknown): number {
  globalThis.gc?.()
  const start = performance.now()
  work()
  return performance.now() - start
}

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[values.length >> 1] ?? 0
}
