/*
 * Runs the world hooks in a browser page and checks what they leave in the query cache and in the
 * store. Most tests create their world through the store functions or a hook, call a mutation and
 * then read the cache directly by its key. One test supplies a store of its own in order to make a
 * single archiving fail. The hooks and the assertions share one `queryClient`, so it has to be
 * emptied between tests.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { renderHook } from 'vitest-browser-react'
import type { ReactNode } from 'react'
import type { WorldBundle } from '#schema/records/world'
import { I18nProvider } from '../../foundation/texts/i18n'
import { Toaster } from '../../foundation/toasts'
import { chooseFiles } from '../browser-store/test-files'
import { projectQueryKeys } from '../projects/project-query-keys'
import { queryClient } from '../query-cache'
import { QueryCacheProvider } from '../query-cache-provider'
import { provideLocalStore } from '../test-bridge'
import { createStoredScene, createStoredWorld, getStoredWorld } from './stored-worlds'
import { useUpsertWorldAssetGenerationStateMutation } from './world-asset-mutations'
import { useAttachGeneratedImageToWorldMutation, useUploadCustomVoiceMutation } from './world-image-mutations'
import { useArchiveWorldsMutation, useCreateWorldMutation, useRenameWorldMutation } from './world-mutations'
import { useWorldQuery, useWorldsQuery } from './world-queries'
import { worldQueryKeys } from './world-query-keys'

// Storage and cache both outlive a test. Left as they are, a second "Harbour" would meet the name
// of the first, and `listed()` would show worlds of an earlier test.
afterEach(() => {
  localStorage.clear()
  queryClient.clear()
})

/**
 * The hooks need the texts and the query client from these providers; the toaster is there so that
 * a message can be found on the page.
 */
function Page({ children }: { children?: ReactNode }) {
  return (
    <I18nProvider>
      <QueryCacheProvider>
        <Toaster />
        {children}
      </QueryCacheProvider>
    </I18nProvider>
  )
}

/**
 * Returns the live result: `current` has to be read anew after each change, as the hooks render
 * again.
 */
const use = async <Result,>(hook: () => Result) => (await renderHook(hook, { wrapper: Page })).result

/**
 * Undefined means that no list has been cached, which differs from an empty list.
 */
const listed = () => queryClient.getQueryData<{ name: string }[]>(worldQueryKeys.list)?.map(({ name }) => name)
const cached = (worldId: string) => queryClient.getQueryData<WorldBundle>(worldQueryKeys.detail(worldId))
/**
 * Builds a hash of the usual length from one repeated digit, such as "sha256:" and 64 times "a".
 */
const hash = (digit: string) => `sha256:${digit.repeat(64)}`

test('a world is shown as soon as it is created or renamed', async () => {
  const hooks = await use(() => ({ create: useCreateWorldMutation(), rename: useRenameWorldMutation() }))
  const world = await hooks.current.create.mutateAsync({ name: 'Harbour' })
  expect(listed()).toEqual(['Harbour'])
  expect(cached(world.id)).toMatchObject({ world: { name: 'Harbour' }, scenes: [] })

  // The marker in `scenes` shows that renaming exchanges the world's record and leaves the rest of
  // the bundle alone. A bundle built anew would have lost it.
  queryClient.setQueryData(worldQueryKeys.detail(world.id), { ...cached(world.id), scenes: ['kept'] })
  await hooks.current.rename.mutateAsync({ world, name: 'Quay' })
  expect(listed()).toEqual(['Quay'])
  expect(cached(world.id)).toMatchObject({ world: { name: 'Quay' }, scenes: ['kept'] })
})

test('a name that is taken is told once and changes nothing', async () => {
  // Created through the store, past the hooks, so the cache has no list yet and the check at the
  // end can expect undefined.
  await createStoredWorld({ name: 'Harbour' })
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const hook = await use(() => useCreateWorldMutation())
  // Differs from the stored name in its capital alone, and is still taken.
  await expect(hook.current.mutateAsync({ name: 'harbour' })).rejects.toThrow('DUPLICATE_NAME')
  // Of several, none would be found.
  await expect.element(page.getByText('That name is taken.')).toBeVisible()
  expect(listed()).toBeUndefined()
  warn.mockRestore()
})

test('worlds are read again when only some of them could be archived', async () => {
  // Stands for the store's contents; archiving takes an id out, and the next reading of the list
  // sees that.
  let worlds = ['ferry', 'harbour', 'quay']
  provideLocalStore({
    onDidChange: () => () => {},
    listWorlds: async () => worlds.map((id) => ({ id, name: id }) as never),
    archiveWorld: async (worldId) => {
      if (worldId === 'harbour') throw new Error('Folder is busy')
      worlds = worlds.filter((id) => id !== worldId)
      return {} as never
    },
  })
  // Gives the projects query an entry, for without one there would be no state whose invalidation
  // could be checked.
  queryClient.setQueryData(projectQueryKeys.state, {})
  const hooks = await use(() => ({ archive: useArchiveWorldsMutation(), worlds: useWorldsQuery() }))
  // The first reading must be over before the archiving starts, or the shorter list below might
  // come from it and not from a second reading.
  await vi.waitFor(() => expect(hooks.current.worlds.data).toHaveLength(3))
  // "ferry" is archived, "harbour" fails, and "quay" is not tried any more.
  await expect(hooks.current.archive.mutateAsync([{ id: 'ferry' }, { id: 'harbour' }, { id: 'quay' }])).rejects.toThrow('Folder is busy')
  // The mounted list query reads again after the error, so "ferry" disappears although the
  // mutation as a whole was rejected.
  await vi.waitFor(() => expect(listed()).toEqual(['harbour', 'quay']))
  expect(queryClient.getQueryState(projectQueryKeys.state)?.isInvalidated).toBe(true)
})

test('a generated image is in the cache before its caller goes on', async () => {
  const { id: worldId } = await createStoredWorld({ name: 'Harbour' })
  const { id: entityId } = await createStoredScene(worldId, { name: 'Quay', description: 'at dawn', metadata: { imagePrompt: 'a quay' } })
  const hook = await use(() => useAttachGeneratedImageToWorldMutation(worldId))
  // Without an `entityId`, so that each call below can add one or leave it out.
  const image = { blobHash: hash('a'), generationSource: { prompt: 'a quay at dawn' } }
  const attached = await hook.current.mutateAsync({ kind: 'scene_ref', entityId, ...image })
  // Checked without waiting: the bundle must be there once `mutateAsync` resolves. The three texts
  // come from the scene's description, its `metadata.imagePrompt` and the image's source.
  expect(cached(worldId)).toMatchObject({
    sceneAssets: [{ id: attached.asset.id, blobHash: hash('a') }],
    assetImageVersions: [{ description: 'at dawn', basePrompt: 'a quay', generationPrompt: 'a quay at dawn' }],
  })
  await hook.current.mutateAsync({ kind: 'style_ref', ...image, styleProfileId: 'ink' })
  expect(cached(worldId)).toMatchObject({ sharedAssets: [{ kind: 'style_ref', styleProfileId: 'ink' }] })

  await expect(hook.current.mutateAsync({ kind: 'prop_ref', ...image })).rejects.toThrow('Prop id is required.')
  // The id is that of a scene, so looking for it among the props finds nothing.
  await expect(hook.current.mutateAsync({ kind: 'prop_ref', entityId, ...image })).rejects.toThrow(`Prop ${entityId} was not found.`)
  const withoutWorld = await use(() => useAttachGeneratedImageToWorldMutation(null))
  await expect(withoutWorld.current.mutateAsync({ kind: 'style_ref', ...image })).rejects.toThrow('World id is required.')
})

test('a voice is uploaded once, under a free name', async () => {
  const { id: worldId } = await createStoredWorld({ name: 'Harbour' })
  const hook = await use(() => useUploadCustomVoiceMutation(worldId))
  // The content decides whether two uploads are the same voice, as the file name is "Voice.mp3"
  // for each of them.
  const upload = (content: string) => chooseFiles([new File([content], 'Voice.mp3')], () => hook.current.mutateAsync())
  const first = await upload('one')
  // The very same record returns, with the label "Voice" and not a numbered one.
  expect(await upload('one')).toEqual(first)
  expect(await upload('two')).toMatchObject({ label: 'Voice-1' })
  // Choosing no file is an ordinary outcome: it gives null and no error.
  expect(await chooseFiles([], () => hook.current.mutateAsync())).toBeNull()
  // Three files were chosen, yet two voices are stored, because the repeated one added nothing.
  expect((await getStoredWorld(worldId))?.sharedAssets.map(({ label }) => label)).toEqual(['Voice', 'Voice-1'])
})

test('a generation state is shown first in the world that it belongs to', async () => {
  // The state belongs to world "b" while the hook below is made for "a", to tell the two worlds
  // apart.
  const asset = { worldId: 'b', entityType: 'scene', entityId: 'quay' } as const
  queryClient.setQueryData(worldQueryKeys.generationStates('a'), [])
  // "quay" starts in second place, so its move to the front is visible afterwards.
  queryClient.setQueryData(worldQueryKeys.generationStates('b'), [{ ...asset, entityId: 'pier' }, asset])
  const hook = await use(() => useUpsertWorldAssetGenerationStateMutation('a'))
  const stored = await hook.current.mutateAsync({ ...asset, state: { status: 'queued' } })
  // The stored state replaces the old entry of "quay" and leads the list; "pier" stays, and there
  // is no duplicate.
  expect(queryClient.getQueryData(worldQueryKeys.generationStates('b'))).toEqual([stored, { ...asset, entityId: 'pier' }])
  expect(queryClient.getQueryState(worldQueryKeys.generationStates('a'))?.isInvalidated).toBe(true)
})

test('nothing is read without a world, and a world that is gone is none', async () => {
  const hooks = await use(() => ({ none: useWorldQuery(null), gone: useWorldQuery('gone') }))
  // Waiting for the query that does run gives the other one time to start by mistake, which makes
  // its idle state below meaningful.
  await vi.waitFor(() => expect(hooks.current.gone).toMatchObject({ isSuccess: true, data: null }))
  expect(hooks.current.none).toMatchObject({ fetchStatus: 'idle', data: undefined })
})
