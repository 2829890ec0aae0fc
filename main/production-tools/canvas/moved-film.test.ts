import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { asNode } from '#schema/canvas/node-data'
import { addTestBlob } from '../../store/test-store'
import { openTestStoryboard } from './test-storyboard'

test('a film that came as a package has its clips, also for agents', async () => {
  const film = await openTestStoryboard([{ finalPrompt: 'Gulls rise.' }, { finalPrompt: '雨が降る。' }, { finalPrompt: 'Night.' }])
  const { store, call, editClip, order } = film
  for (const at of [0, 1]) editClip(at, { videoBlobHash: addTestBlob(store, `clip ${at}`), status: 'complete' })
  const folder = mkdtempSync(join(tmpdir(), 'moved-film-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'gulls.tovanproject')
  await store.packages.exportProjectPackage(film.projectId, file)
  const { projectId } = await store.packages.importProjectPackage(file, { projectMode: 'duplicate' })
  const clips = () =>
    (store.canvas.getCanvasDocument(projectId) as CanvasDocument).windows.flatMap((node) => asNode(node, 'video-generation') ?? [])

  const [{ id: episodeId }] = await call('list_episodes', { projectId })
  const shots = await call('list_shots', { episodeId })
  expect(shots.map(({ clip }: { clip: string }) => clip)).toEqual(['finished', 'finished', 'missing'])
  const before = clips().map(({ id }) => id)
  expect(await order('submit_video_generation', { shotId: shots[2].id })).toEqual([expect.stringContaining('Night.')])
  const named = { projectId, canvasWindowId: before[1], shotId: shots[1].id }
  expect(await order('submit_video_generation', named)).toEqual([expect.stringContaining('雨が降る。')])
  expect(clips().map(({ id }) => id)).toEqual(before)
})
