import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { asNode } from '#schema/canvas/node-data'
import { addTestBlob } from '../../store/test-store'
import { openTestTools } from '../test-tools'
import { openTestStoryboard } from './test-storyboard'

test.each([
  { isOfAgent: false, isCopy: true },
  { isOfAgent: false, isCopy: false },
  { isOfAgent: true, isCopy: true },
  { isOfAgent: true, isCopy: false },
])('a film that came as a package has its clips, also for agents: $isOfAgent, $isCopy', async ({ isOfAgent, isCopy }) => {
  const prompts = ['Gulls rise.', '雨が降る。', 'Night.'].map((finalPrompt) => ({ finalPrompt, visualDescription: finalPrompt }))
  const film = await openTestStoryboard(prompts, { isOfAgent })
  for (const at of [0, 1]) film.editClip(at, { videoBlobHash: addTestBlob(film.store, `clip ${at}`), status: 'complete' })
  const folder = mkdtempSync(join(tmpdir(), 'moved-film-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'gulls.tovanproject')
  await film.store.packages.exportProjectPackage(film.projectId, file)

  const { store, call, calls } = isCopy ? film : await openTestTools()
  const { projectId } = await store.packages.importProjectPackage(file, { projectMode: 'duplicate' })
  const clips = () =>
    (store.canvas.getCanvasDocument(projectId) as CanvasDocument).windows.flatMap((node) => asNode(node, 'video-generation') ?? [])
  const episodes = await call('list_episodes', { projectId })
  expect(episodes).toHaveLength(1)
  const shots = await call('list_shots', { episodeId: episodes[0].id })
  expect(shots.map(({ clip }: { clip: string }) => clip)).toEqual(['finished', 'finished', 'missing'])
  const before = clips().map(({ id }) => id)
  const known = calls.length
  await call('submit_video_generation', { shotId: shots[2].id })
  await call('submit_video_generation', { projectId, canvasWindowId: before[1], shotId: shots[1].id })
  await expect.poll(() => calls.length).toBe(known + 2)
  expect(calls.slice(known)).toMatchObject([
    { request: { prompt: expect.stringContaining('Night.') } },
    { request: { prompt: expect.stringContaining('雨が降る。') } },
  ])
  expect(clips().map(({ id }) => id)).toEqual(before)
})
