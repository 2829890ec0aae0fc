/*
 * Tests the compositor through what its callers see: its stores, the canvas and the number of
 * files it opens. The decoding source is replaced by a fake whose load result each test can choose
 * and whose frames never arrive, while the clip address leads to a real video, so that playing
 * elements work as usual. The shared load mock keeps its calls and results between tests, so those
 * that depend on it clear it first.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSampleClip } from '#schema/canvas/composition/sample-clip'
import harbour from '../../control-gallery/harbour.webm'
import { PreviewCompositor } from './preview-compositor'

/**
 * Vitest moves vi.mock above the imports, so the mock that its factory uses must be hoisted too.
 */
const load = vi.hoisted(() => vi.fn(async () => 'ready'))

vi.mock('../clip-url', () => ({ clipUrl: () => harbour }))
vi.mock('./clip-video-source', () => ({
  ClipVideoSource: class {
    status = 'ready'
    loading: Promise<string> | undefined
    /**
     * Repeated calls share one promise, as the compositor loads a source on opening and again
     * before each decoding. The status changes only once that promise resolves.
     */
    load = () => (this.loading ??= load().then((status) => (this.status = status)))
    /** As on a machine that is busy with something else. */
    getFrame = () => (this.status === 'ready' ? new Promise(() => {}) : Promise.resolve())
    dispose() {}
  },
}))

test('where the film is empty the picture is black at once, although one elsewhere is still being decoded', async () => {
  const compositor = new PreviewCompositor()
  const fillRect = vi.fn()
  const context = { canvas: { width: 16, height: 9 }, fillRect }
  const canvas = { getContext: () => context } as unknown as HTMLCanvasElement
  // The voice makes the film last beyond the picture. Without it, 8 s would be drawn back to the
  // end of the last clip, where its last frame stays.
  const clips = [createSampleClip('a'), createSampleClip('voice', { mediaKind: 'audio', track: 100, startOffset: 6 })]
  const scene = { clips, isPlaying: false, volume: 1, canvas }
  compositor.show({ ...scene, time: 1 })
  await expect.poll(() => compositor.mode.getState()).toBe('compositor')
  // The first call came before the mode was reached and painted nothing. This one starts a
  // decoding that never ends, and it is still pending when the playhead moves to 8 s.
  compositor.show({ ...scene, time: 1 })
  expect(fillRect).not.toHaveBeenCalled()
  compositor.show({ ...scene, time: 8 })
  expect(fillRect).toHaveBeenCalledOnce()
  compositor.close()
})

test('a clip that the browser can’t decode is black and is named, and all others are shown', async () => {
  // Only the first load gets this result, and the first clip's file is opened first. The second
  // falls back to "ready".
  load.mockClear().mockResolvedValueOnce('unsupported')
  const compositor = new PreviewCompositor()
  const clips = [createSampleClip('hevc', { blobHash: 'hevc' }), createSampleClip('b', { blobHash: 'b', startOffset: 6 })]
  compositor.show({ clips, time: 1, isPlaying: false, volume: 1, canvas: null })
  await expect.poll(() => compositor.mode.getState()).toBe('compositor')
  expect([...compositor.unshown.getState()]).toEqual([['hevc', 'unsupported']])
  compositor.close()
})

test('a clip that only a playing element can decode is shown as that shows it, and not called black', async () => {
  load.mockClear().mockResolvedValueOnce('error')
  const compositor = new PreviewCompositor()
  const canvas = Object.assign(document.createElement('canvas'), { width: 16, height: 9 })
  const scene = { clips: [createSampleClip('odd', { blobHash: 'odd' })], time: 1, isPlaying: false, volume: 1, canvas }
  compositor.show(scene)
  await expect.poll(() => compositor.unshown.getState().size).toBe(1)
  // Videos get no element before the compositor mode, so the scene must be shown again. After the
  // rest delay its element is opened, and once that has a picture the still is painted anew and
  // the file leaves the unshown ones.
  compositor.show({ ...scene })
  await expect.poll(() => compositor.unshown.getState().size).toBe(0)
  const [red, green, blue] = canvas.getContext('2d')!.getImageData(8, 2, 1, 1).data
  expect(red! + green! + blue!).toBeGreaterThan(0)
  compositor.close()
})

test('the files of a long film are opened a few at a time, and no more of them once the cutting room is closed', async () => {
  // The resolver is taken out of the promise, so that the test decides when the pending loads end.
  let endOpening = (_status: string) => {}
  const opened = new Promise<string>((resolve) => (endOpening = resolve))
  load.mockClear().mockReturnValue(opened)
  // Registered before the checks, so the mock is restored for other tests even if one of them
  // fails.
  onTestFinished(() => void load.mockReset().mockResolvedValue('ready'))
  const compositor = new PreviewCompositor()
  const clips = Array.from({ length: 40 }, (_, at) => createSampleClip(`clip-${at}`, { blobHash: `file-${at}` }))
  compositor.show({ clips, time: 0, isPlaying: false, volume: 1, canvas: null })
  await vi.waitFor(() => expect(load).toHaveBeenCalled())
  const begun = load.mock.calls.length
  expect(begun).toBeLessThan(10)
  compositor.close()
  endOpening('ready')
  // The ended loads let the waiting jobs run. Each finds that its source is no longer in the map
  // and returns without loading, and the pause gives them time to do so.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(load).toHaveBeenCalledTimes(begun)
})
