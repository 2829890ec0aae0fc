/*
 * Takes two videos through failing poster requests: one is released after its first failure, the
 * other stays wanted until its poster comes.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { storedPosters } from './stored-posters'

test('a poster that could not be made is tried again for as long as its video is shown', async () => {
  // Idle callbacks stay real, so requests start by themselves while retries wait for the test.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const attempts: string[] = []
  const localStore = {
    getLocalWorkspaceFolder: async () => null,
    async extractVideoPosterFrame({ videoBlobHash }: { videoBlobHash: string }) {
      attempts.push(videoBlobHash)
      // Attempts 1 and 2 of each video fail, the third succeeds.
      if (attempts.filter((hash) => hash === videoBlobHash).length < 3) throw new Error('Busy')
      return { blobHash: `still of ${videoBlobHash}` }
    },
  }
  Object.assign(window, { tovan: { localStore } })
  onTestFinished(() => {
    vi.useRealTimers()
    Reflect.deleteProperty(window, 'tovan')
  })
  const releases = ['left', 'shown'].map((video) => storedPosters.want(video, 'poster'))
  onTestFinished(releases[1]!)
  const expectRetries = (count: number) => expect.poll(() => vi.getTimerCount()).toBe(count)
  await expectRetries(2)
  releases[0]!()
  await expectRetries(1)
  vi.runOnlyPendingTimers()
  await expectRetries(1)
  vi.runOnlyPendingTimers()
  await expect.poll(() => storedPosters.find('shown', 'poster')).toEqual({ blobHash: 'still of shown' })
  // Releasing the first video cleared its retry, so it was tried once.
  expect(attempts).toEqual(['left', 'shown', 'shown', 'shown'])
})
