/*
 * Tests how an action menu opens, closes and treats the focus, by hover and by click. The timers
 * are fake, so a test moves the pointer and then skips the surface's waiting time with later().
 * Each test renders the same menu with one sub-menu and gets locators for its parts and for an
 * element outside it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import {
  ActionMenu,
  ActionMenuContent,
  ActionMenuItem,
  type ActionMenuProps,
  ActionMenuTrigger,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '.'
import { renderSurfaces } from './test-surfaces'

// Only these two functions are faked. Animation frames and the browser's own events go on in real
// time.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

/** Longer than any surface waits before it opens or closes. */
const later = () => vi.advanceTimersByTimeAsync(1000)

async function renderMenu(props: ActionMenuProps) {
  const screen = await renderSurfaces(
    <ActionMenu {...props}>
      <ActionMenuTrigger>More</ActionMenuTrigger>
      <ActionMenuContent>
        <ActionMenuItem>Rename</ActionMenuItem>
        <DropdownMenuSub>
          <DropdownMenuSubTrigger>Save to World</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <ActionMenuItem>As prop</ActionMenuItem>
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      </ActionMenuContent>
    </ActionMenu>,
  )
  // Locators look their element up at each use, so the menu can be handed out before it is open
  // and asked for again after it has gone.
  return {
    screen,
    trigger: screen.getByText('More'),
    menu: screen.getByRole('menu', { name: 'More' }),
    elsewhere: screen.getByText('Elsewhere'),
  }
}

test('a hover menu follows the pointer into its sub-menus and closes when it has left them all', async () => {
  const { screen, trigger, menu, elsewhere } = await renderMenu({ openOn: 'hover' })
  await trigger.hover()
  await later()
  await expect.element(menu).toBeVisible()
  // Opening by hover must leave the focus alone, and nothing had it before.
  expect(document.activeElement).toBe(document.body)
  await screen.getByText('Save to World').hover()
  await later()
  await screen.getByText('As prop').hover()
  await later()
  await expect.element(menu).toHaveAttribute('data-state', 'open')
  await elsewhere.hover()
  await later()
  await expect.element(menu).not.toBeInTheDocument()
  await expect.element(trigger).not.toHaveFocus()
})

test('a hover menu stays closed when it only comes to light under a resting pointer', async () => {
  const onOpenChange = vi.fn()
  const { trigger, menu } = await renderMenu({ openOn: 'hover', onOpenChange })
  // What a browser tells when a dialog above the trigger has gone, sooner or later or, on a busy machine, not at all.
  trigger.element().dispatchEvent(new PointerEvent('pointerenter', { pointerType: 'mouse' }))
  // An enter event without any movement of the pointer must not count as hovering, so not even a
  // request to open may go out.
  await later()
  expect(onOpenChange).not.toHaveBeenCalled()
  await trigger.click()
  await later()
  await expect.element(menu).toBeVisible()
})

test('a mouse click decides nothing on a hover menu, the keyboard opens it', async () => {
  const { trigger, menu, elsewhere } = await renderMenu({ openOn: 'hover' })
  await trigger.click()
  await later()
  await expect.element(menu).toBeVisible()
  // On a click menu this second click would close it. Here it stays open while the pointer rests
  // on the trigger.
  await trigger.click()
  await later()
  await expect.element(menu).toHaveAttribute('data-state', 'open')
  await elsewhere.hover()
  await later()
  await expect.element(menu).not.toBeInTheDocument()
  // The pointer is elsewhere, so only the key can open the menu. Opened that way, it does move the
  // focus to its first item.
  trigger.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(menu.getByRole('menuitem', { name: 'Rename' })).toHaveFocus()
})

test('a click menu closes on a second press of its trigger and gives the focus back', async () => {
  // A modal menu would block the pointer outside itself, and the second press could not reach the
  // trigger.
  const { trigger, menu } = await renderMenu({ modal: false })
  await trigger.click()
  await expect.element(menu).toBeVisible()
  await trigger.click()
  await expect.element(menu).not.toBeInTheDocument()
  await expect.element(trigger).toHaveFocus()
})
