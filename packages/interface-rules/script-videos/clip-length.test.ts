import { expect, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { createDurationPatch, createEditorialDurationPatch } from '#schema/scripts/shots/shot-patches'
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

test.each([
  { seconds: 9, rows: [2, 7] },
  { seconds: 3, rows: [2, 1] },
  { seconds: 2, rows: [2, 3] },
])('a clip of two rows that is to last $seconds seconds has rows of $rows', ({ seconds, rows }) => {
  const timelineSegments = [2, 3].flatMap(
    (durationSeconds) =>
      attachSingleShotTimeline(createSampleShot({ index: 1, durationSeconds, editorialDurationSeconds: durationSeconds }))
        .timelineSegments ?? [],
  )
  const unit = { ...planned, durationSeconds: 5, editorialDurationSeconds: 5, timelineSegments }
  const { windows } = setClipLength(openShot(unit), 'clip', seconds)!
  expect(asNode(windows[0], 'script')!.data.script!.shots[0]!.timelineSegments!.map((row) => row.durationSeconds)).toEqual(rows)
})
