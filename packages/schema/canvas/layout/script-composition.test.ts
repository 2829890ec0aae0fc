/*
 * Checks the life of a script's automatic film: it is created once beside the group of shot
 * videos, updated in place by later runs, and moved when something takes its room. The last cases
 * cover the numbering of titles and which shots count as taken out. Most tests go through a helper
 * that fills in the usual options and always passes the same group.
 */
import { expect, test } from 'vitest'
import { getScriptBatchGroupId } from '../canvas-group-rules'
import { createSampleClip } from '../composition/sample-clip'
import { createSampleGroup, createSampleWindow } from '../sample-canvas'
import { createSampleScript, createSampleShot } from '../../scripts/sample-scripts'
import { derivedModuleGap } from './layout-gaps'
import { createUniqueCompositionTitle, ensureAutomaticScriptComposition, listShotsOutOfFilm } from './script-composition'

const now = '2024-06-01T00:00:00.000Z'
const scriptWindow = createSampleWindow({ id: 'script', type: 'script', y: 100 })
const video = createSampleWindow({ id: 'video', type: 'video-generation', x: 700, y: 100, zIndex: 7 })
/**
 * The id has to be the one derived from the script's id: without a group of that id no film is
 * made.
 */
const videos = createSampleGroup(getScriptBatchGroupId('script', 'videos'), [video])
const compositionDefinition = {
  type: 'composition',
  title: 'Cut',
  defaultSize: { width: 569, height: 320 },
  createInitialData: () => ({ clips: [] }),
}

function ensure(windows = [scriptWindow, video], fields: { expectedShotCount?: number; aspectRatioId?: string } = {}) {
  const options = { expectedShotCount: 3, aspectRatioId: '16:9', ...fields }
  return ensureAutomaticScriptComposition({ windows, groups: [videos], scriptWindow, compositionDefinition, now, ...options })
}

test('a script gets one composition, which later runs bring up to date', () => {
  const first = ensure()
  const composition = first.windows.find(({ id }) => id === first.compositionWindowId)!
  expect(first.created).toBe(true)
  // No film exists yet, so numbering starts at 1, and the film goes one above the highest zIndex,
  // which is the video's 7.
  expect(composition).toMatchObject({ title: 'Cut 1', x: videos.x + videos.width + derivedModuleGap, y: 100, zIndex: 8 })
  expect(composition.data).toMatchObject({ clips: [], sourceGroupIds: [videos.id], aspectRatioId: '16:9', expectedShotCount: 3 })

  const again = ensure([...first.windows])
  expect(again).toEqual({ windows: first.windows, compositionWindowId: composition.id, created: false })
  const longer = ensure([...first.windows], { expectedShotCount: 5, aspectRatioId: '9:16' })
  expect(longer.windows).toHaveLength(3)
  // The shot count follows each run, but the aspect ratio is only filled in where the film has
  // none, so 9:16 is ignored.
  expect(longer.windows[2]!.data).toMatchObject({ aspectRatioId: '16:9', expectedShotCount: 5 })
})

test('a composition stands clear of other nodes', () => {
  const inTheWay = createSampleWindow({ id: 'note', x: 1200, y: 0 })
  const { windows } = ensure([scriptWindow, video, inTheWay])
  // The note reaches from 1200 to 1520, across the film's first place, so the film continues 96 to
  // the right of it, at 1616.
  expect(windows.at(-1)).toMatchObject({ x: 1520 + derivedModuleGap })
})

test('a composition moves out of the way of the videos that have joined the others', () => {
  const first = ensure()
  // At y 500 this video is below the film, which is 320 high from y 100. Only the group's wider
  // frame runs into the film, and that is enough to move it.
  const more = createSampleWindow({ id: 'more', type: 'video-generation', x: 1400, y: 500 })
  const group = createSampleGroup(videos.id, [video, more])
  const options = { groups: [group], scriptWindow, compositionDefinition, now, expectedShotCount: 3, aspectRatioId: '16:9' }
  const { windows } = ensureAutomaticScriptComposition({ ...options, windows: [...first.windows, more] })
  expect(windows[2]).toMatchObject({ x: group.x + group.width + derivedModuleGap, y: 100 })
})

test('compositions get the next free number', () => {
  const cut = (title: string) => createSampleWindow({ id: title, type: 'composition', title })
  // The search starts at the number of different titles plus one, here 3, which is free.
  expect(createUniqueCompositionTitle('Cut', [cut('Cut 1'), cut('Cut 2')])).toBe('Cut 3')
  // One title makes the search start at 2, but "Cut2" counts as taken even without the space.
  expect(createUniqueCompositionTitle('Cut', [cut('Cut2')])).toBe('Cut 3')
})

test.each([
  { name: 'is out of the film', clips: [], expected: ['shot-1'] },
  { name: 'is in the film again as a copy of its video', clips: [createSampleClip('copy', { blobHash: 'take' })], expected: [] },
])('a shot that was taken out $name', ({ clips, expected }) => {
  const script = createSampleScript([createSampleShot({ index: 1, productionShotId: 'production' })])
  // Exclusions hold production shot ids, while the result lists the script's own shot ids, hence
  // shot-1. The copied clip matches the video by its blob hash "take", which makes the shot count
  // as played.
  const data = { sourceGroupIds: [videos.id], excludedShotIds: ['production'], clips }
  const windows = [
    { ...scriptWindow, data: { script } },
    { ...video, data: { shotId: 'production', videoBlobHash: 'take' } },
    createSampleWindow({ id: 'film', type: 'composition', data }),
  ]
  expect(listShotsOutOfFilm(windows, 'script')).toEqual(expected)
})
