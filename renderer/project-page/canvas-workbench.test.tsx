/*
 * Drives the whole workbench in a real browser, by the roles and texts that a user meets. `open`
 * mounts it with the providers around it, in a box of fixed size. Documents outlast an unmount, as
 * the test of reopening shows, so several tests pass a project id of their own to keep clear of
 * nodes that others have made.
 */
import { expect, test } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import { TooltipProvider } from '../foundation/overlays'
import { I18nProvider } from '../foundation/texts/i18n'
import { AuthProvider } from '../library/account/account-context'
import { QueryCacheProvider } from '../library/query-cache-provider'
import { CanvasWorkbench } from './canvas-workbench'

/**
 * The base for all tests; `open` replaces the id and the storage key in it.
 */
const PROJECT = {
  ...{ id: 'harbour', workspaceId: 'local', name: 'Harbour', activeWorldId: null },
  ...{
    documentStorageKey: `${PROJECT_DOCUMENT_STORAGE_PREFIX}harbour`,
    createdAt: '2026-01-01T00:00:00Z',
    updatedAt: '2026-01-01T00:00:00Z',
  },
}

/**
 * Id and storage key change together, so that both name the same project: 'keys' is stored under
 * the prefix followed by 'keys'.
 */
function open(id = PROJECT.id) {
  const done = async () => {}
  return render(
    <I18nProvider>
      <QueryCacheProvider>
        <AuthProvider>
          <TooltipProvider>
            <div style={{ width: 1200, height: 800 }}>
              <CanvasWorkbench
                project={{ ...PROJECT, id, documentStorageKey: PROJECT_DOCUMENT_STORAGE_PREFIX + id }}
                accountKey="anonymous"
                onBack={() => {}}
                onRename={done}
                onActiveWorldChange={done}
                onTouch={() => {}}
              />
            </div>
          </TooltipProvider>
        </AuthProvider>
      </QueryCacheProvider>
    </I18nProvider>,
  )
}

test('what is put on the canvas is there when the project is opened again', async () => {
  // Large enough for the box of 1200 × 800 that `open` draws, so that positions clicked within it
  // are on the screen.
  await page.viewport(1280, 860)
  const first = await open()
  await first.getByRole('button', { name: /story/i }).click()
  await expect.element(first.getByText('Text1')).toBeVisible()
  // Unmounting ends the first editor's component tree, so the second one has to get the node from
  // what was stored.
  await first.unmount()
  const second = await open()
  await expect.element(second.getByText('Text1')).toBeVisible()
})

test('the node picker makes way for the new node', async () => {
  await page.viewport(1280, 860)
  const screen = await open()
  const picker = screen.getByRole('dialog', { name: 'Add a node' })
  // Two rounds, because the picker must also open again after it has closed for a node.
  for (const [type, node] of [
    ['Image', 'Image1'],
    ['Text', 'Text1'],
  ] as const) {
    await screen.getByRole('button', { name: 'Add a node' }).click()
    // Without `exact`, a name also matches as a part of longer ones, and the click could find
    // several buttons.
    await picker.getByRole('button', { name: type, exact: true }).click()
    await expect.element(screen.getByText(node)).toBeVisible()
    await expect.element(picker).not.toBeInTheDocument()
  }
  // The text node comes last in the loop, so its field is the one expected to have taken the
  // focus.
  await expect.element(screen.getByRole('textbox')).toHaveFocus()
})

test('keys belong to a text until something else is pressed, and to the large text while it covers the canvas', async () => {
  await page.viewport(1280, 860)
  const screen = await open('keys')
  await screen.getByRole('button', { name: /story/i }).click()
  await screen.getByRole('button', { name: 'Write here' }).click()
  const field = screen.getByRole('textbox')
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('Hello')
  // The point is meant to be blank canvas, counted from the corner of the page's main area.
  // Pressing there ends the editing, and the field gives way to plain text.
  await screen.getByRole('main').click({ position: { x: 600, y: 110 } })
  await expect.element(field).not.toBeInTheDocument()

  await screen.getByText('Hello').dblClick()
  const large = screen.getByRole('region', { name: 'Text1' })
  await expect.element(large).toHaveAttribute('data-expanded', 'true')
  // Pressing the title takes the focus out of the field while the large text stays open. The keys
  // that follow are therefore not typed into it and could reach the canvas.
  await large.getByText('Text1').click()
  await userEvent.keyboard('{Backspace}{Escape}')
  await expect.element(large).not.toBeInTheDocument()
  // Proves that Backspace removed neither the node nor a letter, and that Escape did no more than
  // close the large text.
  await expect.element(screen.getByText('Hello')).toBeVisible()
})

test('in a node’s panel one press goes from list to list, and one on the canvas only closes the list', async () => {
  await page.viewport(1280, 860)
  const screen = await open('lists')
  await screen.getByRole('button', { name: 'Add a node' }).click()
  await screen.getByRole('dialog', { name: 'Add a node' }).getByRole('button', { name: 'Video', exact: true }).click()
  // An open list can hide the rest of the page from assistive technology, and queries by role skip
  // what is hidden. `includeHidden` keeps the other lists, and the main area below, within reach.
  const lists = screen.getByRole('combobox', { includeHidden: true })
  await lists.nth(0).click()
  await expect.element(lists.nth(0)).toHaveAttribute('aria-expanded', 'true')
  // A single click has to do both: close the first list and open the second.
  await lists.nth(1).click()
  await expect.element(lists.nth(1)).toHaveAttribute('aria-expanded', 'true')
  await screen.getByRole('main', { includeHidden: true }).click({ position: { x: 600, y: 110 } })
  await expect.element(lists.nth(1)).toHaveAttribute('aria-expanded', 'false')
  // The list's button is still there, so the press that closed the list did not close the node's
  // panel as well.
  await expect.element(lists.nth(1)).toBeVisible()
})

test('a file goes to the canvas from a panel that lies over it, but not from what the panel opens in front of all', async () => {
  await page.viewport(1280, 860)
  const screen = await open('drops')
  await screen.getByRole('button', { name: 'Add a node' }).click()
  await screen.getByRole('dialog', { name: 'Add a node' }).getByRole('button', { name: 'Image', exact: true }).click()
  const settings = screen.getByRole('button', { name: /^Generation settings/ })
  await settings.click()
  // `dispatchEvent` returns false when a handler has called `preventDefault`, which is how a page
  // accepts a drag, hence the negation. The event must bubble to reach the handler on the wrapper,
  // and be cancelable, or the result would be true whatever the handlers do.
  const isTaken = (locator: Locator) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['x'], 'boat.png'))
    return !locator.element().dispatchEvent(new DragEvent('dragover', { dataTransfer, bubbles: true, cancelable: true }))
  }
  // The button lies inside the canvas wrapper in the page. The dialog is rendered elsewhere, and
  // React still reports its drags to the wrapper, where `isOverCanvas` turns them down.
  expect([isTaken(settings), isTaken(screen.getByRole('dialog'))]).toEqual([true, false])
})
