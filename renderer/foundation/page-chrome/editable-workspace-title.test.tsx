/*
 * Drives the editable title in a browser through its ways into editing and out of it. `Title`
 * plays the owner that keeps the name, so a successful rename comes back as new text, and
 * `startEditing` opens the field and hands over the mocked `onRename`. The cases then type, end
 * the edit and look at what is shown and what was called.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Dialog, DialogContent, DialogTitle } from '../overlays'
import { renderSurfaces } from '../overlays/test-surfaces'
import { EditableWorkspaceTitle, type EditableWorkspaceTitleProps } from '.'

function Title({ value = 'Salt Street', onRename, ...props }: Partial<EditableWorkspaceTitleProps>) {
  const [name, setName] = useState(value)
  return (
    <EditableWorkspaceTitle
      value={name}
      labels={{ edit: 'Rename', confirm: 'Save' }}
      onRename={async (next) => {
        // A rejection leaves here before `setName` runs, so the old name stays and the title sees
        // the failure. `onRename` is taken out of `props`, so the spread below can't replace this
        // wrapper.
        await onRename?.(next)
        setName(next)
      }}
      {...props}
    />
  )
}

async function startEditing(props: Partial<EditableWorkspaceTitleProps> = {}) {
  const onRename = vi.fn(props.onRename ?? (async () => {}))
  const screen = await renderSurfaces(<Title {...props} onRename={onRename} />)
  await screen.getByRole('button', { name: 'Rename' }).click()
  const field = screen.getByRole('textbox', { name: 'Rename' })
  // The field gets its focus in an animation frame after it is drawn. Keys sent before that would
  // miss it.
  await expect.element(field).toHaveFocus()
  return { screen, field, onRename }
}

/**
 * A row without `saved` expects the old name and no call. Moving on takes two tabs: the first goes
 * from the field to the check mark, which is still inside the form, and only the second leaves it.
 */
const endings = [
  { name: 'Enter saves the trimmed name', typed: ' Ash Lane ', end: () => userEvent.keyboard('{Enter}'), saved: 'Ash Lane' },
  { name: 'the check mark saves', typed: 'Ash Lane', end: () => userEvent.click(button('Save')), saved: 'Ash Lane' },
  { name: 'Escape cancels', typed: 'Ash Lane', end: () => userEvent.keyboard('{Escape}') },
  { name: 'moving the focus on cancels', typed: 'Ash Lane', end: () => userEvent.tab().then(() => userEvent.tab()) },
  { name: 'a press elsewhere cancels', typed: 'Ash Lane', end: () => userEvent.click(document.body) },
  { name: 'an empty name cancels', typed: '   ', end: () => userEvent.keyboard('{Enter}') },
  { name: 'an unchanged name is not saved again', typed: 'Salt Street ', end: () => userEvent.keyboard('{Enter}') },
]
for (const { name, typed, end, saved } of endings) {
  test(name, async () => {
    const { screen, onRename } = await startEditing()
    // The old name is selected, so typing replaces it.
    await userEvent.keyboard(typed)
    await end()
    await expect.element(screen.getByText(saved ?? 'Salt Street')).toBeVisible()
    await expect.element(screen.getByRole('textbox')).not.toBeInTheDocument()
    // Compares the whole list of calls, so `[['Ash Lane']]` means one call with the trimmed name,
    // and an empty list means none.
    expect(onRename.mock.calls).toEqual(saved ? [[saved]] : [])
  })
}

test('a double click on the name changes it, and opens nothing below', async () => {
  const open = vi.fn()
  const screen = await renderSurfaces(
    <div onDoubleClick={open}>
      <Title />
    </div>,
  )
  await screen.getByText('Salt Street').dblClick()
  await expect.element(screen.getByRole('textbox', { name: 'Rename' })).toHaveFocus()
  // The wrapper's handler would run if the double click bubbled past the title.
  expect(open).not.toHaveBeenCalled()
})

const button = (name: string) => document.querySelector(`[aria-label="${name}"]`) as Element

test('a refused name stays in the field, marked until it is changed', async () => {
  const onInvalid = vi.fn()
  const { field, onRename } = await startEditing({ validate: (name) => name !== 'Taken', onInvalid })
  await userEvent.keyboard('Taken{Enter}')
  await expect.element(field).toHaveAttribute('aria-invalid', 'true')
  // The same text is checked again on each Enter, which is why `onInvalid` counts two.
  await userEvent.keyboard('{Enter}')
  expect(onInvalid).toHaveBeenCalledTimes(2)
  // A refusal focuses the field without selecting its text, so the key is appended and gives
  // `Taken!`.
  await userEvent.keyboard('!')
  await expect.element(field).not.toHaveAttribute('aria-invalid', 'true')
  await expect.element(field).toHaveValue('Taken!')
  expect(onRename).not.toHaveBeenCalled()
})

test('nothing interrupts saving, and a failure leaves the text for another attempt', async () => {
  let fail = (_error: Error) => {}
  // The promise stays pending until the test calls `fail`, which holds the title in its saving
  // state for as long as the checks need.
  const onRename = vi.fn(() => new Promise((_resolve, reject) => (fail = reject)))
  const { screen, field } = await startEditing({ onRename })
  await userEvent.keyboard('Ash Lane{Enter}')
  await expect.element(field).toBeDisabled()
  await expect.element(screen.getByRole('button', { name: 'Save' })).toBeDisabled()
  // Escape and a press outside both end in `cancel`, which does nothing while saving.
  await userEvent.keyboard('{Escape}')
  await userEvent.click(document.body)
  await expect.element(field).toBeDisabled()
  fail(new Error('The folder is read-only'))
  await expect.element(field).toHaveFocus()
  await expect.element(field).toHaveValue('Ash Lane')
  await userEvent.keyboard('{Enter}')
  expect(onRename).toHaveBeenCalledTimes(2)
})

test('a new request key starts editing, once and only where that is allowed', async () => {
  // The key present at mount counts as seen, so 5 opens nothing. 6 arrives while editing is not
  // allowed and is used up, so allowing it later doesn't replay it. 7 is new and opens the field.
  const screen = await renderSurfaces(<Title editRequestKey={5} />)
  const field = screen.getByRole('textbox')
  await expect.element(field).not.toBeInTheDocument()
  await screen.rerender(<Title editRequestKey={6} editable={false} />)
  await screen.rerender(<Title editRequestKey={6} />)
  await expect.element(field).not.toBeInTheDocument()
  await screen.rerender(<Title editRequestKey={7} />)
  await expect.element(field).toHaveFocus()
})

test('Escape ends a composition before it cancels, and never closes the dialog around the name', async () => {
  const screen = await renderSurfaces(
    <Dialog defaultOpen>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>World</DialogTitle>
        <Title />
      </DialogContent>
    </Dialog>,
  )
  await screen.getByRole('button', { name: 'Rename' }).click()
  const field = screen.getByRole('textbox')
  await expect.element(field).toHaveFocus()
  // Sent by hand to carry `isComposing`, as a key press does while an input method is at work.
  field.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true, cancelable: true }))
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(field).not.toBeInTheDocument()
  await expect.element(screen.getByRole('dialog')).toHaveAttribute('data-state', 'open')
})
