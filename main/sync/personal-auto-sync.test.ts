import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestStore } from '../store/test-store'
import { PersonalAutoSync } from './personal-auto-sync'
import type { SyncDeps } from './sync-run'

/** A started scheduler whose first run is over. `runs` are those that follow, as [second, with a pull]. */
async function startScheduler() {
  const store = openTestStore({ userId: 'mei' })
  vi.useFakeTimers()
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const runs: [number, boolean | undefined][] = []
  const work = vi.fn(async () => {})
  const mayRun = vi.fn(() => true)
  const began = performance.now()
  const scheduler = new PersonalAutoSync({
    store,
    account: { getState: () => ({ status: 'authenticated', user: { id: 'mei' } }) } as SyncDeps['account'],
    service: {
      synchronizePersonalWorkspace(pull) {
        runs.push([(performance.now() - began) / 1000, pull])
        return work()
      },
      countUnsent: () => 0,
      resolveConflict: async () => {},
      carryLateFiles: async () => false,
      isCarryingRestOf: () => false,
      stopCarrying: () => {},
    },
    notify: () => {},
    mayRun,
  })
  onTestFinished(() => {
    scheduler.stop()
    warnings.mockRestore()
    vi.useRealTimers()
  })
  const wait = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)
  scheduler.start()
  await wait(0)
  expect(runs.splice(0)).toEqual([[0, true]])
  return { scheduler, runs, work, mayRun, wait, edit: () => store.emitChange('canvas'), focus: () => scheduler.schedule({ pull: true }) }
}

test('a burst of edits is pushed once, and the cloud is asked every minute', async () => {
  const { runs, wait, edit } = await startScheduler()
  for (let count = 0; count < 5; count++) {
    edit()
    await wait(0.5)
  }
  await wait(60)
  expect(runs.map(([second, pull]) => [Math.round(second), pull])).toEqual([
    [4, false],
    [60, true],
  ])
})

test('neither edits nor the focus shorten the wait after a failure', async () => {
  const { runs, work, wait, edit, focus } = await startScheduler()
  work.mockRejectedValueOnce(new Error('Offline.'))
  edit()
  await wait(5)
  edit()
  focus()
  await wait(40)
  expect(runs).toEqual([
    [2, false],
    [32, true],
  ])
})

test('a pull that could not run is made up for by the next run', async () => {
  const { runs, mayRun, wait, edit, focus } = await startScheduler()
  mayRun.mockReturnValueOnce(false)
  focus()
  await wait(1)
  edit()
  await wait(5)
  expect(runs).toEqual([[3, true]])
})

test('nothing starts after a pause, not by the focus and not by the run that fails meanwhile', async () => {
  const { scheduler, runs, work, wait, focus } = await startScheduler()
  work.mockImplementationOnce(() => new Promise((_resolve, reject) => setTimeout(reject, 5000, new Error('active account changed'))))
  focus()
  await wait(1)
  const drained = vi.fn()
  void scheduler.pauseAndDrain().then(drained)
  focus()
  await wait(3)
  expect(drained).not.toHaveBeenCalled()
  await wait(120)
  expect([drained.mock.calls.length, runs.length]).toEqual([1, 1])
})
