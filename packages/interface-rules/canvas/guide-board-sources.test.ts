import { expect, test } from 'vitest'
import type { GeneratedScriptTimelineSegment } from '#schema/production/generated-script'
import type { JsonRecord } from '#schema/record-reading'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { buildCanvasGuideBoardSources } from './guide-board-sources'
import { createSampleWindow } from '#schema/canvas/sample-canvas'

const script = createSampleScript([
  createSampleShot({
    index: 1,
    visualDescription: '[0-2s] (objective viewpoint | Full shot) A sail\n[2-4s] (objective viewpoint | Full shot) on the horizon',
    timelineSegments: ['A sail\n', 'on the horizon'].map((visualDescription) => ({ visualDescription }) as GeneratedScriptTimelineSegment),
  }),
  createSampleShot({ index: 2, visualDescription: '雨'.repeat(80) }),
])
const video = (id: string, data: JsonRecord) =>
  createSampleWindow({ id, type: 'video-generation', data: { sourceScriptWindowId: 'script', ...data } })

test('every script offers its shots with the videos made from them', () => {
  const windows = [
    video('by id', { sourceScriptShotId: 'shot-1', sourceScriptShotIndex: 2, prompt: 'Dawn' }),
    video('by number', { sourceScriptShotId: 'gone', sourceScriptShotIndex: 1, videoDurationSeconds: 4 }),
    video('orphan', { sourceScriptShotId: 'shot-2', sourceScriptShotMissing: true }),
    video('of no script', { sourceScriptWindowId: 'empty', sourceScriptShotIndex: 1 }),
    createSampleWindow({ id: 'script', type: 'script', data: { script } }),
    createSampleWindow({ id: 'empty', type: 'script', data: { script: createSampleScript([]) } }),
  ]
  const cache = new WeakMap()
  const build = () => buildCanvasGuideBoardSources(windows, cache, ({ shotId }) => ({ sourceSignature: `signed ${shotId}` }))
  const sources = build()
  expect(sources).toEqual([
    {
      scriptWindowId: 'script',
      scriptTitle: 'script',
      shots: [
        {
          ...{ id: 'shot-1', index: 1, durationSeconds: 6, label: 'A sail on the horizon', sourceSignature: 'signed shot-1' },
          videoSources: [
            {
              windowId: 'by id',
              title: 'by id',
              durationSeconds: 6,
              label: 'Dawn',
              sourceSignature: expect.any(String),
            },
            { windowId: 'by number', title: 'by number', durationSeconds: 4, label: '', sourceSignature: expect.any(String) },
          ],
        },
        { id: 'shot-2', index: 2, durationSeconds: 6, label: `${'雨'.repeat(59)}…`, sourceSignature: 'signed shot-2' },
      ],
    },
  ])
  expect(build()[0]!.shots[1]).toBe(sources[0]!.shots[1])
})
