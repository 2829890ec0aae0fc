/*
 * Exercises the selection on the home page in a real browser: clicks with and without modifiers,
 * the keyboard, a changing window width and a very long list. The helpers find cards by name and
 * read the selection back from the DOM, so the tests check what is drawn and not the state behind
 * it.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { numbered, renderHome } from '../../app/home/test-home'

/**
 * Without `exact`, `Film 1` would also match `Film 10`.
 */
const card = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Takes the name out of an item id: `project:Film 4` gives `Film 4`.
 */
const selected = () =>
  [...document.querySelectorAll('.collection-item-selected')].map((item) => (item as HTMLElement).dataset.marqueeItemId!.split(':')[1])
const press = (name: string, ...modifiers: ('Shift' | 'Control')[]) => card(name).click({ modifiers, position: { x: 40, y: 100 } })

test('a click opens, until something is selected: then it selects', async () => {
  const { opened } = await renderHome({ projects: numbered('Film', 5), worlds: numbered('World', 2) })
  await press('Film 2')
  expect(opened.mock.calls).toEqual([['Film 2']])
  await press('Film 4', 'Control')
  await press('Film 5')
  expect(selected()).toEqual(['Film 4', 'Film 5'])
  // A range begins where the last click was, and goes on over the worlds.
  await press('World 1', 'Shift')
  // The range runs from Film 5 to World 1 and replaces what was selected, which is why Film 4 is
  // gone.
  expect(selected()).toEqual(['Film 5', 'World 1'])
  await press('World 1', 'Control')
  expect(selected()).toEqual(['Film 5'])
  // Still the one call from the first click: none of the clicks made during the selection opened
  // anything.
  expect(opened).toHaveBeenCalledOnce()

  const surface = page.getByRole('region', { name: 'Library' })
  ;(surface.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  expect(opened).toHaveBeenLastCalledWith('Film 5')
  await userEvent.keyboard('{Escape}')
  expect(selected()).toEqual([])
})

test('the home shows two rows of projects and one of worlds, and what no longer fits is deselected', async () => {
  const { screen } = await renderHome({ projects: numbered('Film', 20), worlds: numbered('World', 20) })
  await expect.element(card('Film 7')).toBeVisible()
  await expect.element(card('Film 8')).not.toBeInTheDocument()
  await expect.element(card('World 4')).not.toBeInTheDocument()
  await press('Film 1', 'Control')
  await press('Film 7', 'Control')
  await expect.element(screen.getByText('2 projects selected')).toBeVisible()
  // A narrower window fits fewer cards in a row, so Film 7 is no longer shown and leaves the
  // selection.
  await page.viewport(900, 900)
  await expect.element(screen.getByText('1 project selected')).toBeVisible()
  await page.viewport(1280, 900)
  await expect.element(card('Film 7')).toBeVisible()
  // Film 7 is drawn again but stays deselected: dropping it was final, not a matter of display.
  expect(selected()).toEqual(['Film 1'])
})

test('thousands of projects are all there, though few are drawn and few covers are read at a time', async () => {
  const reads = { running: 0, most: 0, all: 0 }
  const { screen } = await renderHome({
    projects: numbered('Film', 3000),
    section: 'projects',
    store: {
      getProjectCover: async () => {
        reads.all += 1
        reads.running += 1
        // Keeps the highest number of reads under way at once; the short wait below lets them
        // overlap.
        reads.most = Math.max(reads.most, reads.running)
        await new Promise((resolve) => setTimeout(resolve, 2))
        reads.running -= 1
        return []
      },
    },
  })
  await expect.element(card('Film 1')).toBeVisible()
  const surface = screen.getByRole('region', { name: 'Library' }).element()
  surface.scrollTop = surface.scrollHeight
  await expect.element(card('Film 3000')).toBeVisible()
  expect(document.querySelectorAll('.collection-card').length).toBeLessThan(50)
  // The counts mean something only once the reads still under way have ended.
  await expect.poll(() => reads.running).toBe(0)
  expect(reads.all).toBeLessThan(100)
  // Three is the width of the lane in `cover-reading`.
  expect(reads.most).toBeLessThanOrEqual(3)
  await userEvent.keyboard('{Control>}a{/Control}')
  // Selecting all goes by the whole list, not by the few cards in the DOM.
  await expect.element(screen.getByText('3000 projects selected')).toBeVisible()
})
