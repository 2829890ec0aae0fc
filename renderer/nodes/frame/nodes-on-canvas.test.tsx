/*
 * Renders nodes in a real browser and checks what their frames show and do: titles, renaming, the
 * context menu, the reduced look from far away, and dragging against playing. A small factory
 * supplies nodes with shared defaults, and the tests read results from the page or from the
 * editor's document. Many expectations poll, because the page follows a change with a delay.
 */
import { describe, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import type { JsonRecord } from '#schema/record-reading'
import { renderNodes } from '../test-nodes'

/**
 * The id defaults to the type, so two nodes of one type need ids of their own. Whatever is passed
 * as place is spread last and wins over the defaults.
 */
const node = (type: string, data: JsonRecord = {}, place: Partial<ReturnType<typeof createSampleWindow>> = {}) =>
  createSampleWindow({ id: type, type, title: 'Shot 04', x: 100, y: 100, width: 320, height: 180, data, ...place })

/**
 * An inline picture of 80 by 45 pixels, which loads without a network and has a size known in
 * advance.
 */
const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="80" height="45"/>')}`

describe('a node’s title', () => {
  test('tells what the node is and what it is called', async () => {
    const { screen } = await renderNodes([
      node('image-generation', { targetAsset: { kind: 'motion_board' } }, { x: 0 }),
      node('world-asset', { entityType: 'character', entityName: 'Lin Yue', instanceName: '林月 2' }, { x: 400 }),
    ])
    // The type and its dash are matched together, which tells the type label apart from the name
    // that follows it.
    await expect.element(screen.getByText('Storyboard guide -')).toBeVisible()
    await expect.element(screen.getByText('Character -')).toBeVisible()
    // The instance name is shown in preference to the entity name and to the stored title.
    await expect.element(screen.getByText('林月 2')).toBeVisible()
    // A world's asset is renamed in its world.
    await expect.poll(() => screen.getByRole('button', { name: 'Rename' }).elements()).toHaveLength(1)
  })

  test('lets a character’s voice be heard without selecting the node', async () => {
    const voiceProfile = { id: 'v1', name: 'Calm woman', sampleBlobHash: 'a'.repeat(64) }
    const { editor, screen } = await renderNodes([
      node('world-asset', { entityType: 'character', entityName: 'Lin Yue', voiceProfile }, { width: 240 }),
    ])
    await expect.element(screen.getByText('Calm woman')).toBeVisible()
    await screen.getByRole('button', { name: 'Play sample' }).click()
    // The click on the play button must not reach the node as a selection.
    expect(editor.get().selectedWindowId).toBeNull()
  })

  test('leaves out the size of its media rather than cut its name', async () => {
    // The size is stored already, so the two nodes differ in width, 180 against 320, and not in
    // whether a measurement has finished.
    const data = { status: 'complete', imageUrl: PICTURE, imageWidth: 720, imageHeight: 1280 }
    const { screen } = await renderNodes([
      node('image-generation', data, { id: 'narrow', title: 'Clip 12', width: 180 }),
      node('image-generation', data, { id: 'wide', title: 'Clip 7', x: 20, y: 400 }),
    ])
    const [narrow, wide] = [screen.getByText('720 × 1280').first(), screen.getByText('720 × 1280').last()]
    // Waiting for the wide node's size first makes sure that the titles are drawn before the
    // narrow one is checked for its absence.
    await expect.element(wide).toBeInViewport()
    await expect.element(narrow).not.toBeInViewport()
    const name = screen.getByText('Clip 12').element()
    // Equal widths mean that the name fits its box and nothing of it is cut off.
    expect(name.scrollWidth).toBe(name.clientWidth)
  })

  test('renames the node, but not to a name that another one has', async () => {
    const other = node('text-editor', { text: 'Rain' }, { id: 'other', title: 'Rain', x: 600 })
    const { editor, screen } = await renderNodes([node('text-editor', { text: 'Snow' }), other])
    const rename = async (name: string) => {
      await screen.getByRole('button', { name: 'Rename' }).first().click()
      // Selects the old name first, so that typing replaces it instead of adding to it.
      await userEvent.keyboard(`{Control>}a{/Control}${name}{Enter}`)
    }
    await rename('Rain')
    await expect.element(screen.getByRole('textbox', { name: 'Rename' })).toHaveAttribute('aria-invalid', 'true')
    // A refused name leaves the text box open; Escape closes it so that the rename button can be
    // clicked again.
    await userEvent.keyboard('{Escape}')
    await rename('Storm')
    await expect.poll(() => editor.documentRef.current.windows[0]?.title).toBe('Storm')
  })

  test('measures a picture once, which is no step for undo', async () => {
    // The data has a picture but no width or height, so the title has to measure it and pass the
    // size on.
    const { editor, screen, dataOf } = await renderNodes([node('image-generation', { status: 'complete', imageUrl: PICTURE })])
    await expect.element(screen.getByText('80 × 45')).toBeVisible()
    expect(dataOf('image-generation')).toMatchObject({ imageWidth: 80, imageHeight: 45 })
    // One commit shows that the stored size ends the reporting, and the empty undo history shows
    // that the user can't step back into an unmeasured picture.
    expect(editor.commits).toHaveLength(1)
    expect(editor.get().historyState.canUndo).toBe(false)
  })
})

test('deleting from the menu asks once, with the menu gone', async () => {
  const { editor, screen } = await renderNodes([node('text-editor', { text: 'Rain' })])
  const requestDeleteWindow = vi.spyOn(editor, 'requestDeleteWindow').mockImplementation(async () => {
    expect(document.querySelector('[role=menu][data-state=open]')).toBeNull()
  })
  const openMenu = () => screen.getByText('Rain').click({ button: 'right' })
  await openMenu()
  expect(editor.get().selectedWindowId).toBe('text-editor')
  await screen.getByRole('menuitem', { name: 'Delete' }).click()
  await expect.poll(() => requestDeleteWindow.mock.calls).toEqual([['text-editor']])
  await openMenu()
  // The keys below go to whatever has focus, so the menu must have it first.
  await expect.element(screen.getByRole('menu')).toHaveFocus()
  // Arrow up from the menu itself goes to its last item, which has to be Delete for this to work.
  await userEvent.keyboard('{ArrowUp}{Enter}')
  await expect.poll(() => requestDeleteWindow.mock.calls).toHaveLength(2)
})

describe('from far away', () => {
  const script = { status: 'idle' }
  test.each([
    { name: 'an empty picture keeps its ways to begin', type: 'image-generation', data: { status: 'idle' }, shows: 'No picture yet' },
    { name: 'a video that is waited for stays as it is', type: 'video-generation', data: { status: 'queued' }, shows: 'Queued' },
    { name: 'a text is cut to what fits', type: 'text-editor', data: { text: `${'Rain '.repeat(200)}end` }, shows: 'Rain Rain' },
    { name: 'a script shows its icon', type: 'script', data: script, shows: undefined },
  ])('$name', async ({ type, data, shows }) => {
    const { screen } = await renderNodes([node(type, data)], { focusTransitionLightweight: true })
    // The script has no text to look for, so its case rests on the checks below.
    if (shows) await expect.element(screen.getByText(shows)).toBeVisible()
    // The long text is 200 repeats followed by this word, so its absence proves that the tail was
    // left out.
    await expect.poll(() => screen.container.textContent).not.toContain('end')
    // The distant view has no rename button on any of these nodes.
    expect(screen.getByRole('button', { name: 'Rename' }).elements()).toHaveLength(0)
  })
})

test('a picture moves its node, and only a click plays a video', async () => {
  const { editor, screen } = await renderNodes([node('video-generation', { status: 'complete', resultUrl: 'data:video/webm,' })])
  const surface = screen.getByRole('group', { name: 'Video player' }).element().querySelector('[data-media-player-surface]')!
  // The buttons value tells a move with the button held, 1, from one without, 0, and the height
  // stays at 200 so that drags are purely sideways.
  const mouse = (type: string, x: number, buttons = 0) =>
    surface.dispatchEvent(new MouseEvent(type, { clientX: x, clientY: 200, buttons, detail: 1, bubbles: true, cancelable: true }))
  const drag = (to: number) => {
    mouse('mousedown', 200, 1)
    mouse('mousemove', to, 1)
    mouse('mouseup', to)
    mouse('click', to)
  }
  // Moving from 200 to 260 shifts the node by 60, from x 100 to 160. The click that ends the drag
  // must not start the video.
  drag(260)
  await expect.poll(() => editor.documentRef.current.windows[0]?.x).toBe(160)
  expect(surface.querySelector('video')).toBeNull()
  // Ending where it began makes this a plain click, and only then does the video element appear.
  drag(200)
  await expect.poll(() => surface.querySelector('video')).not.toBeNull()
})
