import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startStandIns } from '../stand-ins'
import { connectAgent, endpointEnvironment } from './agent-client'
import { button } from './generation-steps'
import { startKeychain } from './keychain'
import { newUserDataFolder, startStudio } from './studio'

const WAITING = { timeout: 90_000, interval: 500 }

test('an agent that is connected from the settings makes a film while the user watches, until it is revoked', {
  timeout: 240_000,
}, async () => {
  const { env, ledger, close } = await startStandIns()
  onTestFinished(close)
  const { page } = await startStudio({ environment: { ...env, ...(await startKeychain()), ...(await endpointEnvironment()) } })
  const openConnections = async () => {
    await button(page, 'Settings').click()
    await page.getByRole('tab', { name: 'Assistants' }).click()
  }
  await openConnections()
  await button(page, 'Copy connection').click()
  await page.getByText('Copied. Paste it to your assistant.').waitFor()
  const handoff = await page.evaluate(() => navigator.clipboard.readText())
  const call = await connectAgent(JSON.parse(handoff.slice(handoff.indexOf('{'))).mcpServers['tovan-studio'])
  const finish = (taskIds: string[]) =>
    expect
      .poll(
        async () =>
          (await call('get_generation_tasks', { taskIds })).tasks.map((task: Record<string, unknown>) => task.error ?? task.status),
        WAITING,
      )
      .toEqual(taskIds.map(() => 'completed'))

  await call('read_production_guide')
  await page.getByRole('listitem').filter({ hasText: 'Film agent' }).getByText('Has read guide').waitFor()
  const { id: projectId } = await call('create_project', { name: 'The Keeper' })
  const { id: worldId } = await call('create_world', {
    name: 'Harbour',
    style: { profiles: [{ id: 'main', name: 'Ink', stylePrompt: 'Ink wash' }] },
  })
  await call('set_project_active_world', { projectId, worldId })
  await button(page, 'Back').click()
  await page.getByText('The Keeper').first().click()
  await button(page, 'Add a node').waitFor()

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
  await finish(pictures.taskIds)
  const batch = { operationId: 'take-1', items: shots.map(({ id, prompt }) => ({ shotId: id, prompt })) }
  await call('submit_video_generation_batch', batch)
  await finish((await call('submit_video_generation_batch', batch)).taskIds)
  await call('update_scene', { sceneId: room.id, description: 'The glass is cracked' })

  const destinationPath = join(newUserDataFolder(), 'film.mp4')
  const film = await call('export_composition', { projectId, windowId, destinationPath })
  expect((await call('get_video_frame_metadata', { videoBlobHash: film.blobHash })).durationSeconds).toBeCloseTo(8, 0)
  expect(existsSync(destinationPath)).toBe(true)
  expect(ledger.of({}).map(({ unit }) => unit)).toEqual(['images', 'images', 'seconds', 'seconds'])
  const { document, revision } = await call('get_canvas_document', { projectId })
  expect(document.windows.find(({ id }: { id: string }) => id === windowId).data.status).toBe('complete')
  await expect.poll(() => page.getByText('Shot 2 视频').count()).toBeGreaterThan(0)
  expect(await page.getByText('Out of date').count()).toBe(0)

  // What needs the render worker.
  const stage = await call('update_director_stage', {
    projectId,
    expectedRevision: revision,
    objects: [{ id: 'mara', kind: 'actor', name: 'Mara', transform: { position: [0, 0, 0] } }],
    cameras: [{ id: 'front', name: 'Front', position: [0, 1.6, 4], target: [0, 1, 0] }],
  })
  const [capture] = (await call('capture_director_stage', { projectId, windowId: stage.windowId })).outputs
  const sourceBlobHash = capture.blobHash
  const { inputBlobHash, maskBlobHash } = await call('prepare_image_edit', { sourceBlobHash, operation: 'outpaint', aspectRatio: '4:3' })
  const edit = { projectId, operation: 'outpaint', sourceBlobHash, inputBlobHash, maskBlobHash, canvasWindowId: capture.windowId }
  await finish([(await call('submit_image_edit', edit)).id])
  const versions = await call('list_canvas_media_versions', { projectId, windowId: capture.windowId })
  expect(versions).toMatchObject([{ source: 'edited', width: 1920, height: 1440, isCurrent: true }, { blobHash: sourceBlobHash }])

  await page.evaluate(async () => {
    const { settings } = window.tovan!
    await settings.revokeAssistant((await settings.getAssistantConnections()).connections[0]!.clientId)
  })
  await expect(call('list_projects')).rejects.toThrow()
})
