import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, vi } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { probeVideoFrameMetadata } from '../main/media/probe-media'
import { newUserDataFolder } from './studio'

/** Answers a tool's parsed result. */
export type CallTool = (name: string, args?: object) => Promise<ReturnType<typeof JSON.parse>>

/** The ledger's units for two pictures and two clips. */
export const FILM_CHARGES = ['images', 'images', 'seconds', 'seconds']

export async function finishTasks(call: CallTool, taskIds: string[]) {
  const readWhenOver = async () => {
    const report = await call('get_generation_tasks', { taskIds })
    return report.allTerminal && report
  }
  const { counts, tasks } = await vi.waitUntil(readWhenOver, { timeout: 90_000, interval: 2000 })
  expect(counts.completed, JSON.stringify(tasks)).toBe(taskIds.length)
}

/** With the studio's tools alone: a World, two assets and their pictures, two shots and their clips, and the film as a file. */
export async function makeFilm(call: CallTool, projectId: string) {
  const { id: worldId } = await call('create_world', {
    name: 'Harbour',
    style: { profiles: [{ id: 'main', name: 'Ink', stylePrompt: 'Ink wash' }] },
  })
  await call('set_project_active_world', { projectId, worldId })
  const mara = await call('create_character', {
    worldId,
    name: 'Mara',
    gender: 'female',
    visualDescription: 'A grey braid and a yellow oilskin',
  })
  const room = await call('create_scene', { worldId, name: 'Lamp room', description: 'A round room of glass and brass' })
  const { id: episodeId } = await call('upsert_episode', { projectId, title: 'The light' })
  const shot = { sceneId: room.id, durationSeconds: 4, referencePolicy: { characterRefs: [{ id: mara.id }] } }
  const shots: { id: string; prompt: string }[] = await call('replace_episode_shots', {
    episodeId,
    shots: [
      { ...shot, index: 1, prompt: '@Mara climbs into the @Lamp room' },
      { ...shot, index: 2, prompt: '@Mara lights the lamp', dialogue: 'Mara: At last.' },
    ],
  })
  const { compositionWindowId: windowId } = await call('sync_episode_to_canvas', { projectId, episodeId })
  const pictures = await call('submit_image_generation_batch', {
    items: [
      { projectId, worldId, prompt: 'Mara', targetAsset: { kind: 'character_sheet', entityId: mara.id } },
      { projectId, worldId, prompt: 'Lamp room', targetAsset: { kind: 'scene_ref', entityId: room.id } },
    ],
  })
  await finishTasks(call, pictures.taskIds)
  // Asked for twice, and paid once.
  const batch = { operationId: 'take-1', items: shots.map(({ id, prompt }) => ({ shotId: id, prompt })) }
  await call('submit_video_generation_batch', batch)
  await finishTasks(call, (await call('submit_video_generation_batch', batch)).taskIds)
  await call('update_scene', { sceneId: room.id, description: 'The glass is cracked' })

  const destinationPath = join(newUserDataFolder(), 'film.mp4')
  await call('export_composition', { projectId, windowId, destinationPath })
  expect((await probeVideoFrameMetadata(destinationPath)).durationSeconds).toBeCloseTo(8, 0)
}

export async function expectFilmOnCanvas(page: Page, projectId: string) {
  const stored = await page.evaluate((id) => window.tovan!.localStore.getCanvasDocument(id), projectId)
  const { windows } = stored as unknown as CanvasDocument
  expect(windows.filter(({ type }) => type === 'composition')).toMatchObject([{ data: { status: 'complete' } }])
  await expect.poll(() => page.getByText('Shot 2 视频').count()).toBeGreaterThan(0)
  expect(await page.getByText('Out of date').count()).toBe(0)
}
