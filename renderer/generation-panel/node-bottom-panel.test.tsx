/*
 * Checks in a real browser that the panel below a selected node stays usable when space is short.
 * Each case sets the page size, builds a small canvas around one node, renders its panel and then
 * measures what is visible. The first test crowds the panel with long text, notes and a reference;
 * the second uses a short prompt to check that the field stays small.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createTestEditor } from '../workbench/editor/test-editor'
import { renderNodePanel } from './test-panel'

/**
 * Forty characters repeated forty times make 1600, far more than the field can show at once. The
 * guide takes the first 320, the most its instruction field accepts.
 */
const long = 'The camera follows the boat out to sea. '.repeat(40)
const guide = {
  type: 'image-generation',
  data: {
    ...{ status: 'complete', targetAsset: { kind: 'motion_board' } },
    // So the guide is out of date, which its panel says.
    ...{ storyboardGuideBinding: { userInstruction: 'Before' }, storyboardGuideUserInstruction: long.slice(0, 320) },
  },
}
/**
 * Fills the panel with notes: no node here is called Nobody, so the mention finds nothing, and the
 * restored settings are marked incomplete.
 */
const clip = {
  type: 'video-generation',
  data: {
    status: 'complete',
    videoBlobHash: 'sha256:clip',
    generationMode: 'cloud',
    prompt: `${long} @Nobody`,
    restoredHistory: { incomplete: true },
  },
}

test.each([
  { name: 'a guide seen from far away', ...guide, view: [1440, 900], zoom: 0.48, top: 100 },
  { name: 'a guide in a low window', ...guide, view: [1440, 700], zoom: 0.94, top: 200 },
  { name: 'a clip with notes in a low window', ...clip, view: [1024, 700], zoom: 0.94, top: 200 },
  { name: 'a clip in a small window', ...clip, view: [640, 600], zoom: 0.6, top: 200 },
] as const)('the button that generates is in reach: $name', async ({ type, data, view: [width, height], zoom, top }) => {
  await page.viewport(width, height)
  const box = { x: 0, y: 0, width: 569, height: 320 }
  const node = createSampleWindow({ id: 'node', type, data, ...box })
  // At x 4000 the picture lies outside the window in each case, so it can't cover the panel, yet
  // its link gives the node a reference to list.
  const picture = createSampleWindow({ id: 'picture', type: 'image-generation', data: { previewBlobHash: 'sha256:picture' }, x: 4000 })
  const connections = [{ id: 'link', fromWindowId: 'picture', toWindowId: 'node', createdAt: node.updatedAt }]
  // Centres the node across the page. At a width of 1440 and zoom 0.48 the node is 273.12 wide, so
  // x is 720 - 136.56 = 583.44.
  const viewport = { x: width / 2 - (box.width * zoom) / 2, y: top, zoom }
  const state = { selectedWindowId: 'node', viewportSize: { width, height } }
  await renderNodePanel(createTestEditor({ windows: [node, picture], connections, viewport }, state))
  await expect.element(page.getByRole('list', { name: 'References' })).toBeVisible()
  // The name is matched by its start, as more text may follow the word, and the ratio leaves one
  // percent for rounding.
  await expect.element(page.getByRole('button', { name: /^Generate/ }).last()).toBeInViewport({ ratio: 0.99 })
})

test('over the player of a clip, the prompt takes two lines of room, and a single one has no scroll bar', async () => {
  await page.viewport(1440, 900)
  // Dropping restoredHistory removes the note, so that only the short prompt is measured.
  const data = { ...clip.data, prompt: 'The boat comes back.', restoredHistory: undefined }
  const node = createSampleWindow({ id: 'node', type: clip.type, data, x: 0, y: 0, width: 569, height: 320 })
  const state = { selectedWindowId: 'node', viewportSize: { width: 1440, height: 900 } }
  await renderNodePanel(createTestEditor({ windows: [node], viewport: { x: 450, y: 300, zoom: 1.2 } }, state))
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await expect.element(prompt).toHaveTextContent('The boat comes back.')
  const field = prompt.element().closest('.node-panel-prompt')!
  // Polled because the layout may settle after the text appears. The field must be under 50 pixels
  // high, and a difference of 0 means that nothing overflows and no scroll bar is needed.
  await expect.poll(() => [field.clientHeight < 50, field.scrollHeight - field.clientHeight]).toEqual([true, 0])
})
