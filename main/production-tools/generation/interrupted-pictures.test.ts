import { expect, test } from 'vitest'
import { settle } from '../../capabilities/test-capabilities'
import { LocalStore } from '../../store'
import { openTestStore } from '../../store/test-store'
import { openTestTools } from '../test-tools'

const TASKS = { cloud: 'gentask_1', local_byok: 'media-image-0c5d4a52-8f5e-4d0e-9a52-2f6f2f1f7c11' }

test.each(
  (['cloud', 'local_byok'] as const).flatMap((generationMode) =>
    (['closed', 'deleted'] as const).map((film) => ({ generationMode, film })),
  ),
)(
  "a picture of a World that was paid for ($generationMode) when the program ended comes while its film is $film, and no other film's agent buys it",
  async ({ generationMode, film }) => {
    const before = await openTestTools({ store: openTestStore({ userId: 'mei' }) })
    const { projectId: firstId, worldId, characterId: entityId } = await before.createFilm('First', false)
    const { id: projectId } = await before.call('create_project', { name: 'Second' })
    await before.call('set_project_active_world', { projectId, worldId })
    const worldAssetTarget = { kind: 'character_sheet', entityId }
    const generationSource = { worldId, worldAssetTarget, windowId: 'ann', generationRunId: 'run' }
    void before.ask('generateImage', { prompt: 'Ann', windowId: 'ann', runId: 'run', generationMode, generationSource })
    await settle()
    before.calls[0]!.emit({ stage: 'submitted', taskId: TASKS[generationMode], provider: generationMode === 'cloud' ? 'cloud' : 'kie' })
    if (film === 'deleted') before.store.projects.deleteProject(firstId)

    const { store, services, call, calls } = await openTestTools({ store: new LocalStore(before.store) })
    store.setAccessContext('mei')
    store.settings.setActiveProjectId(projectId)
    services.generationTasks.recoverInterruptedTasks()
    await settle()
    const resumed = generationMode === 'cloud' ? 'cloudTaskId' : 'resumeTaskId'
    expect(calls.map(({ request }) => request[resumed])).toEqual([TASKS[generationMode]])
    const order = { projectId, worldId, targetAsset: worldAssetTarget }
    await expect(call('submit_image_generation', order)).rejects.toThrow('already having the picture of Ann made')
    calls[0]!.succeed()
    await expect.poll(() => store.worlds.getWorld(worldId)?.assetImageVersions).toMatchObject([{ entityId, isCurrent: true }])
    expect(calls).toHaveLength(1)
    store.close()
  },
)
