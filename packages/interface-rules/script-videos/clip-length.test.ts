import { expect, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import type { GeneratedScriptShot, GeneratedScriptTimelineSegment } from '#schema/production/generated-script'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { createDurationPatch, createEditorialDurationPatch } from '#schema/scripts/shots/shot-patches'
import { mergeGeneratedScriptShots } from '#schema/scripts/shots/shot-merging'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { attachSingleShotTimeline } from '#schema/scripts/shots/timeline-segment'
import { editStoryboard } from '../script-prompts/index'
import { setClipLength } from './clip-length'

const planned = createSampleShot({ index: 1, durationSeconds: 4, editorialDurationSeconds: 2.5 })

function openShot(shot: GeneratedScriptShot, data: VideoGenerationData = {}) {
  const source = { sourceScriptWindowId: 'script', sourceScriptShotId: shot.id, editorialDurationSeconds: shot.editorialDurationSeconds }
  return createSampleDocument([
    createSampleWindow({ id: 'script', type: 'script', data: { script: createSampleScript([shot]) } }),
    createSampleWindow({ id: 'clip', type: 'video-generation', data: { videoDurationSeconds: 4, ...source, ...data } }),
  ])
}

const layOut = ([first, second]: GeneratedScriptTimelineSegment[]) => [
  first!,
  { ...second!, sourceShotId: 'second', startSeconds: 2, endSeconds: 5 },
]

/** What is ordered, what the storyboard says, and what the film plays. */
function readLengths({ windows }: CanvasDocument) {
  const [script, clip] = [asNode(windows[0], 'script')!.data.script!, asNode(windows[1], 'video-generation')!.data]
  const [shot] = script.shots
  return [clip.videoDurationSeconds, shot!.durationSeconds, shot!.editorialDurationSeconds, clip.editorialDurationSeconds]
}

test('a clip that is made longer itself plays longer, the storyboard says so, and the latest length counts', () => {
  const longer = setClipLength(openShot(planned), 'clip', 7)!
  expect(readLengths(longer)).toEqual([7, 7, 7, 7])
  expect(readLengths(setClipLength(longer, 'clip', 4)!)).toEqual([4, 4, 2.5, 2.5])
  const shorten = (document: CanvasDocument) =>
    editStoryboard(document, 'script', (script) => updateShot(script, planned.id, (unit) => createDurationPatch(unit, 5)))!
  expect(readLengths(shorten(longer))).toEqual([5, 5, 5, 5])
  // Earlier versions let a clip have a length that its shot didn't know.
  expect(readLengths(shorten(openShot(planned, { videoDurationSeconds: 9, videoDurationSource: 'manual' })))).toEqual([9, 5, 5, 5])

  const cut = { ...planned, ...createEditorialDurationPatch(planned, 2) }
  expect(readLengths(setClipLength(openShot(cut), 'clip', 7)!)).toEqual([7, 7, 2, 2])
})

test('rows keep their share of a clip that is made shorter or longer, its prompt is timed as they are, and the former length brings all back', () => {
  const timelineSegments = [2, 3].flatMap(
    (durationSeconds) =>
      attachSingleShotTimeline(createSampleShot({ index: 1, durationSeconds, editorialDurationSeconds: durationSeconds }))
        .timelineSegments ?? [],
  )
  const [finalPrompt, finalPromptSource] = ['[0-2s] Opening\nFrame: Rain.\n[2-5s] Cut\nFrame: Fog for 2-5 s.', 'optimized'] as const
  const prompt = { finalPrompt, finalPromptSource, finalPromptStatus: 'ready' } as const
  const unit = { ...planned, durationSeconds: 5, editorialDurationSeconds: 5, timelineSegments, ...prompt }
  let document = openShot({ ...unit, timelineSegments: layOut(timelineSegments) })
  const read = () => {
    const [shot] = asNode(document.windows[0], 'script')!.data.script!.shots
    expect(shot!.finalPromptStatus).toBe('ready')
    return [shot!.durationSeconds, shot!.timelineSegments!.map((row) => row.durationSeconds), shot!.finalPrompt!.match(/^\[.*?\]/gmu)]
  }
  const lengths = [9, 3, 2, 4, 5].map((seconds) => {
    document = setClipLength(document, 'clip', seconds)!
    return read()
  })
  expect(lengths).toEqual([
    [9, [3.6, 5.4], ['[0-3.6s]', '[3.6-9s]']],
    [3, [1.2, 1.8], ['[0-1.2s]', '[1.2-3s]']],
    [2, [0.8, 1.2], ['[0-0.8s]', '[0.8-2s]']],
    [4, [1.6, 2.4], ['[0-1.6s]', '[1.6-4s]']],
    [5, [2, 3], ['[0-2s]', '[2-5s]']],
  ])
})

test('the lengths that are tried leave no trace in the rows', () => {
  const rows = [5, 3, 4].map((seconds, index) =>
    createSampleShot({ index: index + 1, durationSeconds: seconds, editorialDurationSeconds: seconds }),
  )
  const before = openShot(mergeGeneratedScriptShots(rows)!.shot)
  const readRows = ({ windows }: CanvasDocument) =>
    asNode(windows[0], 'script')!.data.script!.shots[0]!.timelineSegments!.map(({ startSeconds, endSeconds }) => [startSeconds, endSeconds])
  const tried = [11, 7, 5, 15, 4, 13, 12].reduce((document, seconds) => setClipLength(document, 'clip', seconds)!, before)
  expect(readRows(tried)).toEqual(readRows(before))
})
