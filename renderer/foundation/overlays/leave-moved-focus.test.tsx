/*
 * Checks that a closing surface respects a focus that has moved while it fades out. Popover, menu
 * and panel go through the same steps: open, press Escape, hold the fade, perhaps focus another
 * field, then let the surface go and see who has the focus.
 */
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Input } from '../controls'
import {
  ActionMenu,
  ActionMenuContent,
  ActionMenuItem,
  ActionMenuTrigger,
  FloatingPanel,
  FloatingPanelContent,
  FloatingPanelTrigger,
  Popover,
  PopoverContent,
  PopoverTrigger,
} from '.'
import { renderSurfaces } from './test-surfaces'

/**
 * data-surface marks the content element, so the test can find it and its animations whatever
 * component drew it.
 */
const SURFACES: Record<string, ReactNode> = {
  popover: (
    <Popover>
      <PopoverTrigger>Open</PopoverTrigger>
      <PopoverContent data-surface="">
        <button type="button">Inside</button>
      </PopoverContent>
    </Popover>
  ),
  menu: (
    <ActionMenu modal={false}>
      <ActionMenuTrigger>Open</ActionMenuTrigger>
      <ActionMenuContent data-surface="">
        <ActionMenuItem>Inside</ActionMenuItem>
      </ActionMenuContent>
    </ActionMenu>
  ),
  panel: (
    <FloatingPanel>
      <FloatingPanelTrigger>Open</FloatingPanelTrigger>
      <FloatingPanelContent data-surface="">
        <button type="button">Inside</button>
      </FloatingPanelContent>
    </FloatingPanel>
  ),
}

test.each(Object.keys(SURFACES))('a %s that fades out leaves the focus where the user types by then, else gives it back', async (name) => {
  const screen = await renderSurfaces(
    <>
      {SURFACES[name]}
      <Input aria-label="Title" />
    </>,
  )
  const surface = () => document.querySelector<HTMLElement>('[data-surface]')
  const trigger = screen.getByText('Open')
  const title = screen.getByRole('textbox', { name: 'Title' })

  // The typing round comes first and the second one opens the same surface again, so a state left
  // over from the first would show.
  for (const isTyping of [true, false]) {
    await trigger.click()
    await expect.element(screen.getByText('Inside')).toBeVisible()
    // Stretches the fade far beyond the test, so the surface is surely still there when the focus
    // moves.
    surface()!.style.animationDuration = '600s'
    await userEvent.keyboard('{Escape}')
    // Closing has begun, yet the element is still in the page.
    expect(surface()?.dataset.state).toBe('closed')
    if (isTyping) (title.element() as HTMLElement).focus()
    // Ends the stretched fade at once, which lets the surface be removed.
    for (const animation of surface()!.getAnimations()) animation.finish()
    await expect.poll(surface).toBeNull()
    // The surface gives the focus back a moment after it has gone.
    await new Promise((resolve) => setTimeout(resolve, 20))
    // With typing the field must keep the focus; without it the trigger gets it back.
    await expect.element(isTyping ? title : trigger).toHaveFocus()
  }
})
