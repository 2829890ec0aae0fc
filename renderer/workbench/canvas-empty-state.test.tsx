/*
 * Checks that the invitation covers the canvas without blocking it. A full-size button stands in
 * for the canvas beneath, so a press that passes through can be counted.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { I18nProvider } from '../foundation/texts/i18n'
import { CanvasEmptyState } from './canvas-empty-state'

test('only the button of the invitation is in the way of the canvas', async () => {
  const start = vi.fn()
  const pressCanvas = vi.fn()
  const screen = await render(
    <div className="relative h-100 w-150">
      <button type="button" aria-label="Canvas" className="absolute inset-0" onClick={pressCanvas} />
      <CanvasEmptyState onCreateStoryScript={start} />
    </div>,
    { wrapper: I18nProvider },
  )
  await userEvent.click(screen.getByRole('button', { name: 'Start with a story and a storyboard' }))
  expect(start).toHaveBeenCalledOnce()
  expect(pressCanvas).not.toHaveBeenCalled()
  // This point lies within the invitation's layer, which fills the same box, yet the press must
  // land on the canvas button below.
  await userEvent.click(screen.getByRole('button', { name: 'Canvas' }), { position: { x: 300, y: 60 } })
  expect(pressCanvas).toHaveBeenCalledOnce()
})
