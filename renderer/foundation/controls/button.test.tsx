/*
 * Renders two buttons in a real browser and plays a short loading phase twice, once left alone and
 * once with a click on the other button.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from '.'

test('a button that worked for a moment has the focus again, unless the user went elsewhere', async () => {
  const view = (loading: boolean) => (
    <>
      <Button loading={loading}>Save</Button>
      <Button>Close</Button>
    </>
  )
  const screen = await render(view(false))
  const work = async (meanwhile = async () => {}) => {
    screen.getByText('Save').element().focus()
    await screen.rerender(view(true))
    // Being disabled costs Save the focus, and `BusySpinner` gives it back only if the body still
    // has it.
    await expect.poll(() => document.activeElement).toBe(document.body)
    await meanwhile()
    await screen.rerender(view(false))
  }
  await work()
  await expect.element(screen.getByText('Save')).toHaveFocus()
  // Close holds the focus when loading ends, so Save must not take it.
  await work(() => userEvent.click(screen.getByText('Close')))
  await expect.element(screen.getByText('Close')).toHaveFocus()
})
