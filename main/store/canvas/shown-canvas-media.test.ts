import { expect, test } from 'vitest'
import type { LocalProject } from '#schema/records/project'
import { listShownCanvasMedia } from './shown-canvas-media'

test.for([
  { status: 'complete', generationRunId: 'run' },
  { status: 'generating', generationRunId: null },
])('the video that a $status node shows belongs to the run $generationRunId', ({ status, generationRunId }) => {
  const node = { id: 'a', type: 'video-generation', data: { status, videoBlobHash: 'shown', generationRunId: 'run' } }
  expect(listShownCanvasMedia({ id: 'project' } as LocalProject, { windows: [node] })).toMatchObject([{ generationRunId }])
})
