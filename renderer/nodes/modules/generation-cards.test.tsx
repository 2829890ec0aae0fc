import { expect, test, vi } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import type { JsonRecord } from '#schema/record-reading'
import { generationTaskSlot, leftQueuedVideos } from '../../workbench/features/generation-task-slot'
import { noteArrivedMedia } from '../media/arrived-media'
import { renderNodes } from '../test-nodes'

const node = (type: string, data: JsonRecord, id = 'node', x = 20) =>
  createSampleWindow({ id, type, x, y: 40, width: 380, height: 220, data })
const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="80" height="45"/>')}`

test.each([
  ['a queued picture', 'image-generation', { status: 'queued' }, 'Queued'],
  [
    'a picture that failed',
    'image-generation',
    { status: 'failed', generationErrorCode: 'KIE_TASK_POLLING_TIMEOUT' },
    'taking unusually long',
  ],
  ['a video that is made again', 'video-generation', { status: 'generating', resultUrl: 'data:video/mp4,' }, 'Generating video'],
  ['an asset that is drawn again', 'world-asset', { previewUrl: PICTURE, imageGeneration: { status: 'generating' } }, 'Generating image'],
  ['an asset whose new picture failed', 'world-asset', { previewUrl: PICTURE, imageGeneration: { status: 'failed' } }, 'Generation failed'],
  [
    'a film whose new export was cut off',
    'composition',
    { status: 'complete', exportHistory: [{ id: 'export', status: 'interrupted' }] },
    'The last export was cut off',
  ],
])('%s says how it stands, and takes no upload', async (_, type, data, text) => {
  const { screen } = await renderNodes([node(type, data)])
  await expect.element(screen.getByText(text)).toBeVisible()
  expect(screen.getByRole('button', { name: 'Upload file', includeHidden: true }).elements()).toEqual([])
})

test.each(['image-generation', 'video-generation'])('seen from far away, a failed %s still says so', async (type) => {
  const { editor, screen } = await renderNodes([])
  const viewport = { ...editor.documentRef.current.viewport, zoom: 0.25 }
  const failed = node(type, { status: 'failed', generationErrorCode: 'KIE_TASK_POLLING_TIMEOUT' })
  editor.saveDocument({ ...editor.documentRef.current, viewport, windows: [failed] })
  await expect.element(screen.getByText('taking unusually long')).toBeVisible()
})

test('a card begins anew when a file comes that its node names already, and not with one that it gets', async () => {
  const [early, late] = ['a', 'b'].map((digit) => `sha256:${digit.repeat(64)}`) as [string, string]
  const { editor, screen } = await renderNodes([node('image-generation', { prompt: 'Quay', imageBlobHash: early })])
  const picture = (name: string) => screen.getByRole('img', { name }).element()
  const first = picture('Quay')
  noteArrivedMedia(late)
  editor.updateWindowData('node', { prompt: 'Pier', imageBlobHash: late })
  await expect.poll(() => picture('Pier')).toBe(first)
  noteArrivedMedia(late)
  await expect.poll(() => picture('Pier')).not.toBe(first)
})

test('every node of an asset shows the run that one of them has started', async () => {
  const asset = { worldId: 'world', entityType: 'character', entityId: 'lin', previewUrl: PICTURE }
  const running = { ...asset, imageGeneration: { status: 'generating', generationRunId: 'run' } }
  const { screen } = await renderNodes([node('world-asset', running), node('world-asset', asset, 'other', 500)])
  await expect.poll(() => screen.getByText('Generating image').elements()).toHaveLength(2)
})

test('an asset shows the run of its editor, but not that of a deleted node', async () => {
  const asset = { worldId: 'world', entityType: 'character', entityId: 'lin' } as const
  const imageGeneration = { status: 'failed', generationRunId: 'first', queuedAt: '2026-01-01T00:00:00.000Z' }
  const state = { status: 'generating', prompt: 'Lin', generationRunId: 'second', queuedAt: '2026-01-02T00:00:00.000Z' }
  const stored = { ...asset, state, sourceProjectId: null, sourceWindowId: null, updatedAt: state.queuedAt }
  const { editor, screen } = await renderNodes([node('world-asset', { ...asset, previewUrl: PICTURE, imageGeneration })], {
    worldAssetGenerationStates: [stored],
  })
  await expect.element(screen.getByText('Generating image')).toBeVisible()
  editor.set({ worldAssetGenerationStates: [{ ...stored, sourceProjectId: 'project', sourceWindowId: 'deleted' }] })
  await expect.element(screen.getByText('Generation failed')).toBeVisible()
})

test('a video that nothing will start says so, and its run can be cancelled without selecting it', async () => {
  const run = { status: 'queued', queuedAt: '2026-01-01T00:00:00.000Z', generationRunId: 'run' }
  const { editor, screen } = await renderNodes([])
  const stop = vi.fn(async () => {})
  generationTaskSlot.fill(() => ({ retryGenerationTask() {}, stopQueuedGenerationTask: stop }))(editor)
  leftQueuedVideos.set(editor, new Map([['node', run.queuedAt]]))
  editor.saveDocument({ ...editor.documentRef.current, windows: [node('video-generation', run)] })
  await expect.element(screen.getByText('Not running')).toBeVisible()

  await screen.getByRole('button', { name: 'Cancel' }).click()
  await screen.getByRole('alertdialog').getByRole('button', { name: 'Cancel generation' }).click()
  expect(stop.mock.calls).toEqual([[{ kind: 'video', windowId: 'node', runId: 'run' }]])
  expect(editor.get().selectedWindowId).toBeNull()
})

test('a tick fails the review, and taking it back does not pass it', async () => {
  const productionReview = { status: 'pending', requiredChecks: ['subject_presence', 'lip_sync'], failedChecks: [], createdAt: 'then' }
  const { screen, dataOf } = await renderNodes([
    node('video-generation', { status: 'complete', resultUrl: 'data:video/mp4,', productionReview }),
  ])
  const toggleBoth = async () => {
    await screen.getByRole('menuitemcheckbox', { name: 'Lips' }).click()
    await screen.getByRole('menuitemcheckbox', { name: 'character' }).click()
  }
  const pass = screen.getByRole('menuitem', { name: 'Mark as passed' })
  await screen.getByRole('button', { name: 'Not reviewed yet' }).click()
  await toggleBoth()
  expect(dataOf('node')?.productionReview).toMatchObject({ status: 'failed', failedChecks: ['subject_presence', 'lip_sync'] })
  await expect.element(pass).toBeDisabled()
  await toggleBoth()
  expect(dataOf('node')?.productionReview).toEqual(productionReview)
  await pass.click()
  await expect.element(screen.getByRole('button', { name: 'Review passed' })).toBeVisible()
})
