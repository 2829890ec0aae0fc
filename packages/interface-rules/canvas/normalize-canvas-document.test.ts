import { expect, onTestFinished, test, vi } from 'vitest'
import { findNormaliserFault } from '#schema/hostile-values'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { getScriptBatchGroupId } from '#schema/canvas/canvas-group-rules'
import { isEqual } from '#schema/is-equal'
import { normalizeWorkbenchDocument } from './normalize-canvas-document'
import { normalizeProductionNodeTitle, normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import {
  createSampleConnection,
  createSampleDocument,
  createSampleGroup,
  createSampleProduction,
  createSampleWindow,
} from '#schema/canvas/sample-canvas'

const open = (value: unknown): CanvasDocument | undefined => {
  const document = readCanvasDocument(value, 'solo')
  return document && normalizeWorkbenchDocument(document)
}

test('opens every damaged document, and has nothing left to repair the second time', () => {
  // Repaired nodes get the time of the repair.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const production = createSampleProduction(10, 2)
  expect(findNormaliserFault((value) => void open(value), production)).toBeUndefined()
  const withoutStoryboards = production.windows.map((window) => (window.type === 'script' ? { ...window, data: {} } : window))
  expect(findNormaliserFault(open, { ...production, windows: withoutStoryboards })).toBeUndefined()
  const opened = open(production)!
  expect(open(JSON.parse(JSON.stringify(opened)))).toEqual(opened)
})

test('everybody reads the same ids in a document where some are missing or double, and nothing is dropped', () => {
  const windows = [{ id: 'lamp' }, {}, { id: '' }, { id: 'lamp', title: 'Second lamp' }, { id: 'window-2' }]
  const document = readCanvasDocument({ windows }, 'solo')
  expect(document?.windows.map(({ id }) => id)).toEqual(['lamp', 'window-2-', 'window-3', 'window-4', 'window-2'])
  expect(readCanvasDocument({ windows }, 'solo')).toEqual(document)
  const flat = { ...createSampleWindow({ id: 'flat' }), height: 0 }
  expect(readCanvasDocument({ windows: [flat] }, 'solo')?.windows[0]?.height).toBe(320)
})

const image = { type: 'image-generation', width: 569, height: 320 }
const result = { imageBlobHash: 'sha256:1' }
const windowCases: { name: string; window: Partial<CanvasWindow>; expected: object }[] = [
  {
    name: 'a script node keeps its corner',
    window: { type: 'script', x: 10, y: 20, width: 100, height: 900 },
    expected: { x: 10, y: 20, width: 569, height: 569 },
  },
  {
    name: 'a world asset keeps its centre',
    window: { type: 'world-asset', x: 0, y: 0, width: 462, height: 62 },
    expected: { x: 100, y: -100, width: 262, height: 262 },
  },
  {
    name: 'an image of an unknown shape gets the default one',
    window: { ...image, width: 900, data: { aspectRatioId: '7:3', renderedAspectRatioId: '1:1' } },
    expected: { width: 569, height: 320, data: { aspectRatioId: '16:9' } },
  },
  {
    name: 'an image without a result takes the shape that it asks for',
    window: { ...image, data: { aspectRatioId: '9:16' } },
    expected: { width: 320, height: 569, data: { aspectRatioId: '9:16' } },
  },
  {
    name: 'a result shows in its own size',
    window: { ...image, data: { ...result, aspectRatioId: 'auto', renderedAspectRatioId: '1:1', imageWidth: 720, imageHeight: 720 } },
    expected: {
      width: 320,
      height: 320,
      data: { ...result, aspectRatioId: 'auto', renderedAspectRatioId: '1:1', imageWidth: 720, imageHeight: 720 },
    },
  },
  {
    name: 'a guide board has the default size whatever it shows',
    window: { ...image, height: 100, data: { ...result, targetAsset: { kind: 'motion_board' }, imageWidth: 720, imageHeight: 720 } },
    expected: { width: 569, height: 320 },
  },
  {
    name: 'a node of a type that nobody knows stays as it is',
    window: { type: 'hologram', width: 1, data: { depth: 3 } },
    expected: { type: 'hologram', width: 1, data: { depth: 3 } },
  },
]
for (const { name, window, expected } of windowCases) {
  test(name, () => {
    const normalized = normalizeWorkbenchWindow(createSampleWindow({ id: 'node', ...window }))
    expect(normalized).toMatchObject(expected)
    expect(normalizeWorkbenchWindow(normalized)).toBe(normalized)
  })
}

test('an image never creeps, whatever size it starts from', () => {
  for (let width = 100; width < 1500; width += 37) {
    for (const aspectRatioId of ['21:9', '5:4', '2:3', '9:21']) {
      const once = normalizeWorkbenchWindow(createSampleWindow({ id: 'node', ...image, width, data: { aspectRatioId } }))
      expect(normalizeWorkbenchWindow(once)).toBe(once)
    }
  }
})

test('names old script nodes after what users do with them', () => {
  const titles = ['Script 12', ' 脚本 ', 'スクリプト3', 'My script', 'script', 'Script A', ' Rainy Night ']
  expect(titles.map(normalizeProductionNodeTitle)).toEqual([
    'Production 12',
    '制片',
    'プロダクション3',
    'My script',
    'script',
    'Script A',
    ' Rainy Night ',
  ])
})

test('closes exports that nobody works on any more, and only those', () => {
  const exporting = (extra: object) =>
    createSampleWindow({
      id: 'cut',
      type: 'composition',
      data: {
        status: 'composing',
        activeExportId: 'now',
        exportHistory: [
          { id: 'now', status: 'running' },
          { id: 'old', status: 'complete' },
        ],
        ...extra,
      },
    })
  expect(normalizeWorkbenchWindow(exporting({}), { runningExportIds: new Set(['now']) })).toEqual(exporting({}))
  const history = [
    { id: 'now', status: 'interrupted', error: 'COMPOSITION_EXPORT_INTERRUPTED' },
    { id: 'old', status: 'complete' },
  ]
  const failed = normalizeWorkbenchWindow(exporting({})).data
  expect(failed).toMatchObject({ status: 'failed', composeError: 'COMPOSITION_EXPORT_INTERRUPTED', exportHistory: history })
  expect(failed).not.toHaveProperty('activeExportId')
  expect(normalizeWorkbenchWindow(exporting({ resultBlobHash: 'sha256:1' })).data).toMatchObject({
    status: 'complete',
    exportHistory: history,
  })
})

test('makes room around a script node that changes its size, and draws its groups anew', () => {
  const script = createSampleWindow({ id: 'script', type: 'script', width: 669, height: 619 })
  const asset = createSampleWindow({ id: 'asset', x: -400, y: 700 })
  const video = createSampleWindow({ id: 'video', x: 800 })
  const cut = createSampleWindow({
    id: 'cut',
    type: 'composition',
    x: 1300,
    data: { sourceGroupIds: [getScriptBatchGroupId('script', 'videos')] },
  })
  const loose = createSampleWindow({ id: 'loose', x: 2000 })
  const users = createSampleGroup('mine', [loose, cut], { x: -5000, width: 9000 })
  const groups = [
    createSampleGroup(getScriptBatchGroupId('script', 'assets'), [asset]),
    createSampleGroup(getScriptBatchGroupId('script', 'videos'), [video, asset]),
    users,
    createSampleGroup('alone', [loose]),
  ]
  const opened = normalizeWorkbenchDocument(createSampleDocument([script, asset, video, cut, loose], { groups }))
  const places = Object.fromEntries(opened.windows.map(({ id, x, y }) => [id, [x, y]]))
  expect(places).toEqual({ script: [0, 0], asset: [-500, 650], video: [700, 0], cut: [1200, 0], loose: [2000, 0] })
  expect(opened.groups.map(({ id, x }) => [id, x])).toEqual([
    [groups[0]!.id, -536],
    [groups[1]!.id, -536],
    ['mine', 1164],
  ])
})

test('keeps the frame that the user gave a group', () => {
  const windows = [createSampleWindow({ id: 'a' }), createSampleWindow({ id: 'b', x: 400 })]
  const groups = [createSampleGroup('mine', windows, { x: -500, width: 3000, backgroundColor: 'pink' as 'red' })]
  expect(normalizeWorkbenchDocument(createSampleDocument(windows, { groups })).groups).toEqual([{ ...groups[0], backgroundColor: 'gray' }])
})

test('joins the videos of a script to its node and to no other script', () => {
  const windows = [
    createSampleWindow({ id: 'mine', type: 'script' }),
    createSampleWindow({ id: 'other', type: 'script' }),
    createSampleWindow({ id: 'video', type: 'video-generation', data: { sourceScriptWindowId: 'mine' } }),
    createSampleWindow({ id: 'text' }),
  ]
  const connections = [createSampleConnection('other', 'video'), createSampleConnection('text', 'video')]
  const opened = normalizeWorkbenchDocument(createSampleDocument(windows, { connections }))
  expect(opened.connections.map(({ fromWindowId }) => fromWindowId)).toEqual(['text', 'mine'])
  expect(isEqual(normalizeWorkbenchDocument(opened), opened)).toBe(true)
})
