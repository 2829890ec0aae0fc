import { expect, test, vi } from 'vitest'
import { createSampleClip } from '#schema/canvas/composition/sample-clip'
import { PreviewCompositor } from './preview-compositor'

vi.mock('./clip-video-source', () => ({
  ClipVideoSource: class {
    status = 'ready'
    load = async () => 'ready'
    /** As on a machine that is busy with something else. */
    getFrame = () => new Promise(() => {})
    dispose() {}
  },
}))

test('where the film is empty the picture is black at once, although one elsewhere is still being decoded', async () => {
  const compositor = new PreviewCompositor()
  const fillRect = vi.fn()
  const context = { canvas: { width: 16, height: 9 }, fillRect }
  const canvas = { getContext: () => context } as unknown as HTMLCanvasElement
  const clips = [createSampleClip('a'), createSampleClip('voice', { mediaKind: 'audio', track: 100, startOffset: 6 })]
  const scene = { clips, isPlaying: false, volume: 1, canvas }
  compositor.show({ ...scene, time: 1 })
  await expect.poll(() => compositor.mode.getState()).toBe('compositor')
  compositor.show({ ...scene, time: 1 })
  expect(fillRect).not.toHaveBeenCalled()
  compositor.show({ ...scene, time: 8 })
  expect(fillRect).toHaveBeenCalledOnce()
  compositor.close()
})
