/*
 * Drives the surface with real mouse input in a browser and reads the outcome from the page.
 * Library keeps the selection in state, as a caller has to, and puts the items at known places:
 * before any scrolling, a covers 100 to 140 px from the top of the page, b 140 to 180, c 180 to
 * 220, and so on. The coordinates in the tests follow from that. Most effects are polled, because
 * drawing waits for animation frames and React has to render.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { testMouse } from '#canvas/test-mouse'
import { MarqueeSelectionSurface, type MarqueeSelectionSurfaceProps } from '.'

/**
 * Library also draws an item named foreign that is missing here, so a drag across it must not
 * select it.
 */
const IDS = ['a', 'b', 'c', 'd', 'e', 'f']

interface LibraryProps extends Partial<MarqueeSelectionSurfaceProps> {
  before?: string[]
  /** Inside is a list that scrolls by itself. */
  scrollsInside?: boolean
}

/** Items of 100 by 40 px below each other, with 100 px of empty space at their right. */
function Library({ before = [], scrollsInside = false, children, ...props }: LibraryProps) {
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set(before))
  return (
    <MarqueeSelectionSurface
      aria-label="Library"
      orderedIds={IDS}
      selectedIds={selected}
      onSelectionChange={setSelected}
      style={{ position: 'fixed', left: 0, top: 100, width: 200, height: 160 }}
      {...props}
    >
      <div id="inside" style={scrollsInside ? { height: 160, overflow: 'auto' } : {}}>
        {[...IDS, 'foreign'].map((id) => (
          <div key={id} data-marquee-item-id={id} data-selected={selected.has(id)} style={{ width: 100, height: 40 }}>
            {id}
          </div>
        ))}
      </div>
      {children}
    </MarqueeSelectionSurface>
  )
}

/**
 * Joins the texts of the selected items in page order, so 'bc' stands for b and c.
 */
const selection = () => [...document.querySelectorAll('[data-selected="true"]')].map((item) => item.textContent).join('')

test('dragging over empty space selects what the rectangle touches; a click there clears', async () => {
  await render(<Library before={['f']} />)
  const mouse = testMouse()
  await mouse.press(150, 150)
  // The press alone has cleared f, before any movement.
  await expect.poll(selection).toBe('')
  await mouse.move(152, 152)
  // The rectangle now spans 150 to 190 px down the page, which touches b and c; its left side at
  // 90 reaches into the items, which end at 100.
  await mouse.move(90, 190)
  await expect.poll(selection).toBe('bc')
  // At 170 the rectangle ends above c, which begins at 180.
  await mouse.move(90, 170)
  await expect.poll(selection).toBe('b')
  // The release is at another point than the last move, so c returns just if the release itself
  // counts as a move.
  await mouse.release(90, 190)
  await expect.poll(selection).toBe('bc')
  expect(getSelection()?.toString()).toBe('')
  await mouse.press(150, 150)
  // Stays below the start distance, so this is a click and not a drag.
  await mouse.release(152, 152)
  await expect.poll(selection).toBe('')
})

test('with Ctrl, a drag toggles what it touches', async () => {
  await render(<Library before={['b', 'f']} />)
  const mouse = testMouse()
  await mouse.press(150, 150, { ctrl: true })
  await mouse.move(90, 190)
  // The drag touches b and c: b was selected and drops out, c comes in, and f keeps its state.
  await expect.poll(selection).toBe('cf')
  await mouse.release(90, 190)
  expect(selection()).toBe('cf')
})

test('Escape during a drag brings back what the press had cleared', async () => {
  await render(<Library before={['f']} />)
  const mouse = testMouse()
  await mouse.press(150, 150)
  await mouse.move(90, 190)
  await expect.poll(selection).toBe('bc')
  await userEvent.keyboard('{Escape}')
  await expect.poll(selection).toBe('f')
  // The button is still down after Escape, but the drag is gone, so neither this move nor the
  // release may select.
  await mouse.move(90, 250)
  await mouse.release(90, 250)
  expect(selection()).toBe('f')
})

test('a surface that is disabled in the middle of a drag restores its selection', async () => {
  const screen = await render(<Library before={['f']} />)
  const mouse = testMouse()
  await mouse.press(150, 150)
  await mouse.move(90, 190)
  await expect.poll(selection).toBe('bc')
  // The state took its first value from the first render, so the f that comes back stems from the
  // cancelled drag and not from these props.
  await screen.rerender(<Library disabled />)
  await expect.poll(selection).toBe('f')
  await mouse.release(90, 190)
})

test('the focus shows when it came by the keyboard, and no longer after a press of the mouse', async () => {
  const screen = await render(<Library />)
  const surface = screen.getByRole('region', { name: 'Library' })
  await userEvent.tab()
  await expect.element(surface).toHaveFocus()
  await expect.element(surface).toHaveAttribute('data-keyboard-focus')
  // The surface has the focus already, so focusing it again fires no focus event; the attribute
  // has to be removed by the press itself.
  await testMouse().press(150, 150)
  await expect.element(surface).toHaveFocus()
  await expect.element(surface).not.toHaveAttribute('data-keyboard-focus')
})

test('presses on items and controls start no drag', async () => {
  await render(
    <Library before={['f']}>
      <button type="button" style={{ position: 'absolute', left: 120, top: 20 }}>
        Import
      </button>
    </Library>,
  )
  const mouse = testMouse()
  // The first point lies on item a, the second on the button. Both drags end in empty space, and f
  // must survive them.
  for (const [x, y] of [
    [50, 120],
    [130, 130],
  ] as const) {
    await mouse.press(x, y)
    await mouse.move(180, 240)
    await mouse.release(180, 240)
    expect(selection()).toBe('f')
  }
})

test('holding the pointer beyond the edge scrolls on and selects to the end', async () => {
  const screen = await render(<Library />)
  const surface = screen.getByRole('region', { name: 'Library' }).element()
  const mouse = testMouse()
  await mouse.press(150, 110)
  // This is 40 px below the surface and the pointer then rests, so the repeated frames alone must
  // scroll to the end.
  await mouse.move(90, 300)
  await expect.poll(selection).toBe('abcdef')
  await expect.poll(() => surface.scrollTop + surface.clientHeight).toBe(surface.scrollHeight)
  await mouse.release(90, 300)
})

test('a list that scrolls by itself inside the surface is measured anew', async () => {
  await render(<Library scrollsInside />)
  const mouse = testMouse()
  await mouse.press(150, 150)
  await mouse.move(90, 190)
  await expect.poll(selection).toBe('bc')
  // Two rows of 40 px move up, so d and e now stand where b and c stood. No pointer move follows;
  // the scroll event has to be enough.
  document.querySelector('#inside')?.scrollTo(0, 80)
  await expect.poll(selection).toBe('de')
  await mouse.release(90, 190)
})

test('the shortcuts work from anywhere on the page, but not from text fields', async () => {
  const deleted = vi.fn()
  const screen = await render(
    <>
      <Library onDeleteSelection={deleted}>
        <input aria-label="Search" />
      </Library>
      <button type="button">Elsewhere</button>
    </>,
  )
  await screen.getByLabelText('Search').click()
  // The field has the focus and keeps both keys, so nothing gets selected.
  await userEvent.keyboard('{Control>}a{/Control}{Delete}')
  expect(selection()).toBe('')
  await screen.getByRole('button', { name: 'Elsewhere' }).click()
  // The focus has left the field, but with an empty selection there is nothing to delete.
  await userEvent.keyboard('{Delete}')
  expect(deleted).not.toHaveBeenCalled()
  await userEvent.keyboard('{Control>}a{/Control}')
  await expect.poll(selection).toBe('abcdef')
  await userEvent.keyboard('{Delete}')
  expect(deleted).toHaveBeenCalledOnce()
  await userEvent.keyboard('{Escape}')
  await expect.poll(selection).toBe('')
})

test('an open dialog keeps the shortcuts from the surfaces beneath it', async () => {
  const beneath = vi.fn()
  const above = vi.fn()
  const surface = (name: string, onSelectionChange: () => void) => (
    <MarqueeSelectionSurface aria-label={name} orderedIds={IDS} selectedIds={new Set()} onSelectionChange={onSelectionChange}>
      {name}
    </MarqueeSelectionSurface>
  )
  const screen = await render(
    <>
      {surface('Beneath', beneath)}
      <div role="dialog" aria-label="Import">
        Import
      </div>
    </>,
  )
  // Makes this surface the active one, which still must not count while a dialog is open that does
  // not contain it.
  await screen.getByText('Beneath').click()
  await userEvent.keyboard('{Control>}a{/Control}')
  expect(beneath).not.toHaveBeenCalled()
  await screen.rerender(
    <>
      {surface('Beneath', beneath)}
      <div role="dialog" aria-label="Import">
        {surface('Above', above)}
      </div>
    </>,
  )
  // The focus and the last press still belong to the surface beneath, yet the one inside the
  // dialog has to answer.
  await userEvent.keyboard('{Control>}a{/Control}')
  expect(above).toHaveBeenCalledOnce()
  expect(beneath).not.toHaveBeenCalled()
})
