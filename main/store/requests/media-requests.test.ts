import { expect, test, vi } from 'vitest'
import type { MediaExport } from '#bridge/local-store/media'
import type { ComposeVideoRequest } from '#schema/canvas/composition/composition-export'
import { addTestBlob } from '../test-store'
import type { ChooseDestination } from './services'
import { openTestRequests } from './test-requests'

test('a composition is completed, and made once the user has named its file', async () => {
  const composeStoredVideo = vi.fn(async (_composition: ComposeVideoRequest, exportPath: string) => ({ exportPath }))
  const { localStore, dialogs } = openTestRequests({ media: { composeStoredVideo } as never })
  dialogs.answers.push(null, '/films/dawn.mp4')
  const clips = [
    { blobHash: 'a', mediaKind: 'film', audioRole: 'noise', transitionIn: { type: 'crossfade' } },
    { blobHash: 'b', mediaKind: 'audio', audioRole: 'music', transitionIn: { type: 'wipe', durationSeconds: 3 } },
  ] as never
  expect(await localStore.composeVideo({ clips })).toBeNull()
  expect(await localStore.composeVideo({ clips, fileName: 'Dawn/1.MP4' })).toEqual({ exportPath: '/films/dawn.mp4' })
  expect(dialogs.shown).toMatchObject([{ defaultPath: 'TovanStudio Video.mp4' }, { defaultPath: 'Dawn-1.mp4' }])
  expect(composeStoredVideo.mock.calls).toMatchObject([
    [
      {
        clips: [
          { mediaKind: 'video', audioRole: 'voice', transitionIn: { type: 'crossfade', durationSeconds: 0.5 } },
          { mediaKind: 'audio', audioRole: 'music', transitionIn: { type: 'cut', durationSeconds: 0 } },
        ],
      },
      '/films/dawn.mp4',
      expect.anything(),
    ],
  ])
})

test('a film is no longer made once the user cancels it, or its page is gone', async () => {
  const signals: AbortSignal[] = []
  const composeStoredVideo = (_composition: unknown, _path: string, { signal }: { signal: AbortSignal }) =>
    new Promise((_, reject) => {
      signals.push(signal)
      signal.addEventListener('abort', () => reject(signal.reason))
    })
  const { localStore, dialogs, reload } = openTestRequests({ media: { composeStoredVideo } as never })
  dialogs.answers.push('/a.mp4', '/b.mp4')
  const films = ['a', 'b'].map((id) => localStore.composeVideo({ clips: [{ blobHash: 'a' }] }, id))
  await expect.poll(() => signals.length).toBe(2)
  await localStore.cancelVideoComposition('b')
  expect([await films[1], signals.map(({ aborted }) => aborted)]).toEqual([null, [false, true]])
  reload()
  expect(await films[0]).toBeNull()
})

test('a stored file is exported into the downloads folder at first', async () => {
  const exportStoredMediaFile = async (_request: MediaExport, { filePath }: { filePath: string }, choose: ChooseDestination) => {
    const chosen = await choose({ defaultPath: '/somewhere/else/sea.png' })
    return chosen ? { status: 'exported', filePath: `${filePath} > ${chosen}` } : { status: 'canceled' }
  }
  const { localStore, dialogs, store } = openTestRequests({ media: { exportStoredMediaFile } as never })
  const blobHash = addTestBlob(store)
  dialogs.answers.push('/sea.png')
  const { filePath } = store.blobs.getAssetFile(blobHash)!
  expect(await localStore.exportMediaFile({ blobHash, kind: 'image' })).toEqual({ status: 'exported', filePath: `${filePath} > /sea.png` })
  expect(dialogs.shown).toEqual([{ defaultPath: 'sea.png' }])
})
