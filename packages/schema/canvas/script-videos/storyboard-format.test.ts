import { expect, test } from 'vitest'
import { createSampleScript, createSampleShot } from '../../scripts/sample-scripts'
import { rectsIntersect } from '../canvas-bounds'
import type { CanvasWindow } from '../canvas-document'
import { getScriptBatchGroupId } from '../canvas-group-rules'
import { createSampleDocument, createSampleWindow } from '../sample-canvas'
import { chooseStoryboardFormat, followOrderedFormat, hasSettledFormat, readStoryboardFormat } from './storyboard-format'

const [upright, landscape, square] = ['9:16', '16:9', '1:1'] as const
const made = (aspectRatioId: string) => ({
  status: 'complete',
  videoBlobHash: 'sha256:1',
  aspectRatioId,
  renderedAspectRatioId: aspectRatioId,
})
const planned = (aspectRatioId: string) => ({ aspectRatioId })
const ofPanel = (aspectRatioId: string) => ({ aspectRatioId, aspectRatioSource: 'manual' })
const own = (aspectRatioId: string) => ({ ...made(aspectRatioId), ...ofPanel(aspectRatioId) })

/** A storyboard of four shots, of which the first have clips. */
function storyboard(id: string, clips: readonly object[], chosen?: string): CanvasWindow[] {
  const script = createSampleScript([1, 2, 3, 4].map((index) => createSampleShot({ id: `shot-${index}`, index })))
  const board = createSampleWindow({ id, type: 'script', width: 569, height: 569, data: { script, aspectRatioId: chosen } })
  const nodes = clips.map((data, at) => {
    const binding = { sourceScriptWindowId: id, sourceScriptShotId: `shot-${at + 1}` }
    const place = { x: 700, y: at * 392, width: 569, height: 320 }
    return createSampleWindow({ id: `${id}-${at + 1}`, type: 'video-generation', ...place, data: { ...binding, ...data } })
  })
  return [board, ...nodes]
}

test.each([
  ['the choice', storyboard('now', [made(landscape)], upright), upright],
  ['its clips, but for a teaser', storyboard('now', [made(upright), made(landscape), made(landscape)]), landscape],
  [
    'the one that was tried first, and not nodes that are left from before',
    storyboard('now', [planned(landscape), made(upright)]),
    upright,
  ],
  ['the panel of a first clip that was tried in another format', storyboard('now', [{ ...made(landscape), ...ofPanel(upright) }]), upright],
  ['that panel, and not of nodes beside it', storyboard('now', [{ ...made(upright), ...ofPanel(upright) }, planned(landscape)]), upright],
  ['the first of two clips that each got their own', storyboard('now', [own(upright), own(landscape)]), upright],
  ['such clips in the chapter before', [...storyboard('latest', [own(upright), own(landscape)]), ...storyboard('now', [])], upright],
  ['its only clip, also beside a later chapter', [...storyboard('now', [own(upright)]), ...storyboard('next', [], landscape)], upright],
  ['files, whatever their panels say', storyboard('now', [{ ...made(upright), aspectRatioId: landscape }]), upright],
  [
    'the latest other one',
    [...storyboard('first', [], landscape), ...storyboard('latest', [made(upright)]), ...storyboard('now', [])],
    upright,
  ],
  [
    'the latest other one, also beside a teaser of its own',
    [...storyboard('latest', [], upright), ...storyboard('now', [ofPanel(landscape)])],
    upright,
  ],
  ['the show', storyboard('now', []), square],
])('a storyboard has the format of %s', (_name, windows, format) => {
  expect(readStoryboardFormat(windows, 'now', square)).toBe(format)
})

test.each([
  ['is new', storyboard('now', []), false],
  ['has nodes without clips', storyboard('now', [planned(landscape), planned(landscape)]), false],
  ['follows one with a clip', [...storyboard('first', [made(landscape)]), ...storyboard('now', [])], true],
  ['had the usual format chosen for it', storyboard('now', [planned(landscape)], landscape), true],
])('whether the format is settled for a storyboard that %s', (_name, windows, isSettled) => {
  expect(hasSettledFormat(windows)).toBe(isSettled)
})

test('whoever orders the first clips in the format that they are offered has chosen it', () => {
  const order = { aspectRatioId: landscape, shotIds: ['shot-1', 'shot-2'] }
  const ordered = followOrderedFormat(createSampleDocument(storyboard('now', [])), 'now', order)
  expect(hasSettledFormat(ordered.windows)).toBe(true)
})

test('what is chosen for a storyboard reaches its clips and its film, but none that has a format of its own, and can be taken back by choosing again', () => {
  const following = { sourceGroupIds: [getScriptBatchGroupId('now', 'videos')], aspectRatioId: landscape }
  const film = createSampleWindow({ id: 'film', type: 'composition', x: 2000, data: following })
  const clips = [made(landscape), { ...made(upright), ...ofPanel(upright) }, made(square), planned(landscape)]
  const before = createSampleDocument([...storyboard('now', clips, landscape), film])
  const formats = ({ windows }: typeof before) => windows.slice(1).map(({ data }) => data.plannedAspectRatioId ?? data.aspectRatioId)
  const changed = chooseStoryboardFormat(before, 'now', upright)
  expect(formats(changed)).toEqual([upright, upright, square, upright, upright])
  expect(formats(chooseStoryboardFormat(changed, 'now', landscape))).toEqual([landscape, upright, square, landscape, landscape])
})

test('nodes that become upright cover no others', () => {
  const before = createSampleDocument(storyboard('now', [made(landscape), ...[2, 3, 4].map(() => planned(landscape))]))
  const { windows } = chooseStoryboardFormat(before, 'now', upright)
  expect(windows.filter((window) => windows.some((other) => other !== window && rectsIntersect(window, other)))).toEqual([])
})

test.each([
  ['most of a storyboard for which nobody has chosen one', [made(landscape)], undefined, 3, upright],
  ['a teaser of a landscape film', [made(landscape), made(landscape), made(landscape)], undefined, 1, landscape],
  ['a first clip, where something else was chosen', [], landscape, 1, landscape],
  ['nearly all, where something else was chosen', [], landscape, 3, upright],
])('the format that %s is ordered in', (_name, clips, chosen, count, format) => {
  const shotIds = ['shot-4', 'shot-3', 'shot-2'].slice(0, count)
  const ordered = followOrderedFormat(createSampleDocument(storyboard('now', clips, chosen)), 'now', { aspectRatioId: upright, shotIds })
  expect(readStoryboardFormat(ordered.windows, 'now')).toBe(format)
})

test('a landscape teaser leaves the next episode of an upright serial as it was', () => {
  const serial = createSampleDocument([...storyboard('first', [made(upright)]), ...storyboard('next', [])])
  const order = { aspectRatioId: landscape, shotIds: ['shot-1'] }
  expect(readStoryboardFormat(followOrderedFormat(serial, 'next', order).windows, 'next')).toBe(upright)
})
