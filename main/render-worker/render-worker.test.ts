/*
 * Drives RenderWorker against a fake window whose evaluate is answered by each test, so no browser
 * starts. The tests check which error ends a job, that its window closes, and that jobs run in
 * turn. The fake counts open windows and all that were ever opened.
 */
import { EventEmitter } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { RenderWorker } from './render-worker'
import type { WorkerWindow } from './worker-window'

const JOB = { kind: 'inspect_image_edit', source: '', input: '' } as const
const never = () => new Promise(() => {})

function setUp(answer: (events: EventEmitter) => unknown) {
  const windows = { open: 0, opened: 0 }
  async function openWorker(): Promise<WorkerWindow> {
    const events = new EventEmitter()
    windows.open++
    windows.opened++
    return {
      on(name, listener) {
        events.on(name, listener)
        return () => {}
      },
      loadUrl: async () => {},
      evaluate: async <Value>() => (await answer(events)) as Value,
      async close() {
        windows.open--
      },
    }
  }
  return { windows, worker: new RenderWorker({ windows: { openWorker }, findAssetFile: () => null }) }
}

/**
 * In the last two cases emit gives true only because the job subscribes before it asks the page.
 * The pending promise then leaves the event as the one thing that can end the job.
 */
const failures = [
  { answer: () => ({ error: 'Error: No.' }), message: 'Error: No.' },
  { answer: () => ({ result: { kind: 'prepare_image_edit' } }), message: 'Invalid desktop render result.' },
  { answer: (events: EventEmitter) => events.emit('page-gone') && never(), message: 'Desktop render worker exited.' },
  { answer: (events: EventEmitter) => events.emit('closed') && never(), message: 'Desktop render worker closed.' },
]
for (const { answer, message } of failures) {
  test(`"${message}" ends the job and its window`, async () => {
    const { worker, windows } = setUp(answer)
    await expect(worker.runDesktopRenderJob(JOB)).rejects.toThrow(new Error(message))
    expect(windows.open).toBe(0)
  })
}

test('a job waits for the one before it, and has its own minute', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { worker, windows } = setUp(never)
  const outcomes: string[] = []
  for (const job of [JOB, JOB]) worker.runDesktopRenderJob(job).catch(({ message }) => outcomes.push(message))
  // The first job fails at 60 seconds, and only then does the second open its window, so its limit
  // falls at 120.
  await vi.advanceTimersByTimeAsync(119_000)
  expect({ outcomes, ...windows }).toEqual({ outcomes: ['Desktop rendering timed out.'], open: 1, opened: 2 })
  await vi.advanceTimersByTimeAsync(1000)
  expect(outcomes).toHaveLength(2)
})
