/*
 * Runs library cards, their menus and their check boxes in a browser and checks what a user meets:
 * the order of menu items, which clicks open a card, where the focus ends after "Rename", and when
 * a check box is visible. Card builds a complete card with title, check box and both menus around
 * one list of actions; tests override single props of it.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { renderSurfaces } from '../overlays/test-surfaces'
import {
  CollectionSelectionCheckbox,
  EditableWorkspaceTitle,
  type EntityAction,
  EntityContextMenu,
  EntityMoreMenu,
  LibraryEntityCard,
  type LibraryEntityCardProps,
} from '.'

/**
 * The label serves as the id too. `more` is spread last, so it can replace any of the defaults,
 * including the empty onSelect.
 */
const action = (label: string, more: Partial<EntityAction> = {}): EntityAction => ({ id: label, label, onSelect: () => {}, ...more })
const remove = action('delete', { destructive: true })

/**
 * A "-" stands for a separator. Destructive actions move to the end behind one, so delete, rename,
 * export reads rename, export, -, delete. The last two cases show that a menu does not start with
 * a separator, neither when all its actions are destructive nor when the first one asks for it.
 */
const menus = [
  { actions: [remove, action('rename'), action('export')], expected: ['rename', 'export', '-', 'delete'] },
  { actions: [action('rename'), action('export', { separatorBefore: true }), remove], expected: ['rename', '-', 'export', '-', 'delete'] },
  { actions: [remove, action('purge', { destructive: true })], expected: ['delete', 'purge'] },
  { actions: [action('rename', { separatorBefore: true })], expected: ['rename'] },
]
for (const { actions, expected } of menus) {
  test(`a menu reads ${expected.join(' ')}`, async () => {
    const screen = await renderSurfaces(<EntityContextMenu actions={actions}>Card</EntityContextMenu>)
    await screen.getByText('Card').click({ button: 'right' })
    const menu = screen.getByRole('menu').element()
    // Compares the direct children of the menu, so items wrapped in a group element would no
    // longer match.
    expect([...menu.children].map((child) => (child.getAttribute('role') === 'separator' ? '-' : child.textContent))).toEqual(expected)
  })
}

function Card(props: Partial<LibraryEntityCardProps>) {
  // A counter rather than a flag, so that choosing "Rename" a second time changes editRequestKey
  // again.
  const [renames, setRenames] = useState(0)
  const actions = [action('Rename', { onSelect: () => setRenames(renames + 1) }), remove]
  return (
    <LibraryEntityCard
      ariaLabel="Open"
      preview={null}
      previewOverlay={<CollectionSelectionCheckbox selected={false} selectionActive={false} label="Select" onToggle={() => {}} />}
      contextActions={actions}
      {...props}
    >
      <EditableWorkspaceTitle
        value="Salt Street"
        labels={{ edit: 'Edit name', confirm: 'Save' }}
        editRequestKey={renames}
        onRename={async () => {}}
      />
      <EntityMoreMenu actions={actions} label="More" />
    </LibraryEntityCard>
  )
}

test('the whole card opens, and its other controls do not open it', async () => {
  // One mock takes both handlers, so the double click on the check box would be noticed whether it
  // reached the card as single clicks or as a double click.
  const onClick = vi.fn()
  const screen = await renderSurfaces(<Card onClick={onClick} onDoubleClick={onClick} />)
  const open = screen.getByRole('button', { name: 'Open' })
  await userEvent.hover(open)
  await screen.getByRole('checkbox', { name: 'Select' }).dblClick()
  await screen.getByRole('button', { name: 'More' }).click()
  await screen.getByRole('menuitem', { name: 'delete' }).click()
  expect(onClick).not.toHaveBeenCalled()
  await open.click({ position: { x: 20, y: 100 } })
  // The counterpart to the check above: the same mock does hear a click on the card itself, so its
  // silence until here was not for want of a handler.
  expect(onClick).toHaveBeenCalledOnce()
})

for (const state of ['disabled', 'loading'] as const) {
  test(`a ${state} card can't be opened`, async () => {
    const onClick = vi.fn()
    // The computed key sets one prop per run, which shows that `loading` disables the button
    // without `disabled`.
    const screen = await renderSurfaces(<Card onClick={onClick} {...{ [state]: true }} />)
    await expect.element(screen.getByRole('button', { name: 'Open' })).toBeDisabled()
  })
}

const renaming = [
  {
    name: 'the context menu',
    open: () => userEvent.click(named('Open'), { button: 'right', position: { x: 20, y: 100 } }),
    // The first item is "Rename", since Card lists it before the destructive action.
    choose: () => userEvent.click(document.querySelector('[role="menuitem"]') as Element),
  },
  {
    name: 'the more menu by keyboard',
    open: async () => {
      named('More').focus()
      await userEvent.keyboard('{Enter}')
    },
    // Opening the menu by keyboard puts the focus on its first item, so a second Enter chooses
    // "Rename".
    choose: () => userEvent.keyboard('{Enter}'),
  },
]
for (const { name, open, choose } of renaming) {
  test(`"Rename" in ${name} leaves the focus in the name`, async () => {
    const screen = await renderSurfaces(<Card />)
    const menu = screen.getByRole('menu')
    await open()
    await expect.element(menu).toBeVisible()
    await choose()
    // The menu gives the focus back only when it has faded out.
    await expect.element(menu).not.toBeInTheDocument()
    // Lets a focus change that was scheduled with the menu's removal happen first. Checked at
    // once, the name could still have the focus and lose it a moment later.
    await new Promise((resolve) => setTimeout(resolve))
    await expect.element(screen.getByRole('textbox', { name: 'Edit name' })).toHaveFocus()
  })
}

/**
 * Declared below its uses, which works because they run inside the tests, after the whole module
 * has been evaluated.
 */
const named = (name: string) => document.querySelector(`[aria-label="${name}"]`) as HTMLElement

test('a right click opens only the menu of the card, after the card has been selected', async () => {
  // The check sits inside the mock because the order counts: at the moment the card is selected,
  // no menu may be in the document yet.
  const onContextSelect = vi.fn(() => expect(document.querySelector('[role="menu"]')).toBeNull())
  const screen = await renderSurfaces(
    <EntityContextMenu actions={[action('Paste')]}>
      <Card onContextSelect={onContextSelect} />
    </EntityContextMenu>,
  )
  await screen.getByRole('button', { name: 'Open' }).click({ button: 'right', position: { x: 20, y: 100 } })
  await expect.element(screen.getByRole('menuitem', { name: 'Rename' })).toBeVisible()
  await expect.element(screen.getByRole('menuitem', { name: 'Paste' })).not.toBeInTheDocument()
  expect(onContextSelect).toHaveBeenCalledOnce()
})

/**
 * `shown` is the opacity before the pointer arrives. An overlay box appears as soon as a selection
 * is active, even if it is not checked itself; an inline box in the same state stays hidden until
 * it is selected.
 */
const boxes = [
  { placement: 'overlay', selected: false, selectionActive: false, shown: '0' },
  { placement: 'overlay', selected: false, selectionActive: true, shown: '1' },
  { placement: 'inline', selected: false, selectionActive: true, shown: '0' },
  { placement: 'inline', selected: true, selectionActive: true, shown: '1' },
] as const
test('check boxes that say something stay in sight; all others wait for the pointer', async () => {
  const screen = await renderSurfaces(
    boxes.map(({ shown: _shown, ...box }, index) => (
      <div key={index} data-hover-reveal="" style={{ position: 'relative', width: 50, height: 50 }}>
        <CollectionSelectionCheckbox {...box} label={`Box ${index}`} onToggle={() => {}} />
      </div>
    )),
  )
  for (const [index, { shown }] of boxes.entries()) {
    const box = screen.getByRole('checkbox', { name: `Box ${index}` })
    await expect.element(box).toHaveStyle({ opacity: shown })
    // Hovers the wrapper, which carries data-hover-reveal. Each box has its own, so revealing one
    // leaves the next at its resting opacity.
    await userEvent.hover(box.element().parentElement as Element)
    await expect.element(box).toHaveStyle({ opacity: '1' })
  }
})
