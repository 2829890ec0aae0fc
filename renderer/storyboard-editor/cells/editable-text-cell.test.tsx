import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { I18nProvider } from '../../foundation/texts/i18n'
import { EditableTextCell } from './editable-text-cell'

async function openCell() {
  const onCommit = vi.fn()
  const cell = (value: string) => (
    <I18nProvider>
      <EditableTextCell label="Picture" value={value} disabled={false} onCommit={onCommit} />
    </I18nProvider>
  )
  const screen = await render(cell('Rain'))
  await screen.getByRole('button').click()
  const editor = screen.getByRole('textbox', { name: 'Picture' })
  return { onCommit, editor, screen, writeElsewhere: (text: string) => screen.rerender(cell(text)) }
}

test('what is typed in a cell is committed when the window closes', async () => {
  const { onCommit } = await openCell()
  await userEvent.keyboard(' and wind')
  dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(onCommit).toHaveBeenCalledExactlyOnceWith('Rain and wind', undefined)
})

test('a draft stays when its text is changed elsewhere, and the user chooses', async () => {
  const { onCommit, editor, screen, writeElsewhere } = await openCell()
  await userEvent.keyboard(' and wind')
  await writeElsewhere('Snow')
  await expect.element(editor).toHaveValue('Rain and wind')
  await screen.getByRole('button', { name: 'Use this text' }).click()
  await expect.element(screen.getByRole('button', { name: 'Snow' })).toBeVisible()
  expect(onCommit).not.toHaveBeenCalled()
})

test('a cell that was only looked at takes nothing back that was written elsewhere meanwhile', async () => {
  const { onCommit, writeElsewhere } = await openCell()
  await writeElsewhere('Snow')
  await userEvent.keyboard('{Tab}')
  expect(onCommit).not.toHaveBeenCalled()
})
